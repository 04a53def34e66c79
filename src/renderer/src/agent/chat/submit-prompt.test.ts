/*
 * Checks the length limit that `composePrompt` applies to attached context. The first test
 * compares the same oversized event or e-mail for a team's agent and for the user's own agent, and
 * the second measures prompts close to the limit after the draft note has been added.
 */
import { expect, test } from 'vitest'
import type { CalendarAttachPayload } from '#renderer/core/ports/calendar-attachment.ts'
import { ATTACHED_EMAIL } from '#tests/support/example-attachments.ts'
import { withCanonicalDeliverable } from '../drafts/save-gate.ts'
import type { AttachContext } from './prompt/composer-state.ts'
import { composePrompt } from './submit-prompt.ts'

const WORDS = { text: 'Count', images: [], files: [], skill: null, dezarudDestination: null }
/**
 * The description has 24,000 characters: 10 characters, repeated 2,400 times.
 */
const event = {
  event_id: 'e1',
  source: 'google',
  title: 'Review',
  description_html: 'How many? '.repeat(2400),
} as CalendarAttachPayload
/**
 * Four messages of 7,000 characters each. Only together do they make the thread too long.
 */
const attachment = {
  ...ATTACHED_EMAIL,
  threadContext: Array(4).fill({ body: 'How many? '.repeat(700) }),
}

test.each<[string, AttachContext]>([
  ['event_id=e1', { kind: 'calendar', title: 'Review' }],
  ['message_id=m2', { kind: 'email', title: 'Lamps', attachment }],
])("a team's agent gets only the ids of a context that exceeds the length limit: %s", (id, attachContext) => {
  const payload = { ...WORDS, attachContext }
  const promptFor = (isForTeam: boolean) =>
    composePrompt(payload, { event, agentLanguage: 'en-US', isForTeam, t: key => key }).prompt
  expect(promptFor(true)).toMatch(/^Count\n/)
  expect(promptFor(true)).toContain(id)
  expect(promptFor(true)).not.toContain('How many?')
  // Without a team there is no limit, so the same context is included in full.
  expect(promptFor(false)).toContain('How many?')
})

test("a prompt for a team's agent leaves space for the note about the last draft", () => {
  const lengthWith = (description: string): number => {
    const payload = { ...WORDS, attachContext: { kind: 'calendar', title: 'Review' } as const }
    const about = { event: { ...event, description_html: description }, agentLanguage: 'en-US', t: String }
    const { prompt } = composePrompt(payload, { ...about, isForTeam: true })
    return withCanonicalDeliverable(prompt, 'outputs/Evening at the lighthouse.vedovud').length
  }
  // The descriptions grow from 22,000 to 23,950 characters in steps of 50, so some prompts come
  // within 50 characters of the limit.
  const lengths = Array.from({ length: 40 }, (_, index) => lengthWith('a'.repeat(22_000 + 50 * index)))
  // Proves that at least one description was sent in full. If all had been reduced to ids, the
  // next check would pass without testing anything.
  expect(Math.max(...lengths)).toBeGreaterThan(22_000)
  expect(Math.max(...lengths)).toBeLessThanOrEqual(24_000)
})
