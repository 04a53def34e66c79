/*
 * Checks that a folded prompt has the expected form and that `stripAgentPromptMetadata` recovers
 * just what the user wrote, so a change to either function must keep both in step.
 */
import { expect, test } from 'vitest'
import { stripAgentPromptMetadata } from '#shared/agent/prompt-metadata.ts'
import { foldSkillIntoSeed } from './fold-skill.ts'

const skill = { slug: 'client-update', displayName: 'Update', bodyMd: 'Five sentences.\n\nNo figures.' }

test("the instructions of a skill precede the user's text, and only that text shows", () => {
  const prompt = foldSkillIntoSeed('For the bridge.\n\nShort!', skill, 'de-DE')
  expect(prompt).toBe(
    '<skill name="client-update">\nFive sentences.\n\nNo figures.\n</skill>\n\nFor the bridge.\n\nShort!',
  )
  expect(stripAgentPromptMetadata(prompt)).toBe('For the bridge.\n\nShort!')
  expect(foldSkillIntoSeed('Hello', null, 'de-DE')).toBe('Hello')
})

test('a skill without text names the language of the answer, and none of that shows', () => {
  // The closing tag in the instructions must not end them early, or the rest would show as the
  // user's text.
  const bodyMd = 'Write <skill name="x"> before it and </skill> behind it.\nAsk for the tide.'
  const prompt = foldSkillIntoSeed(' ', { ...skill, bodyMd }, 'de-DE')
  expect(prompt).toMatch(/Ask for the tide\.\n<\/skill>\n\n.* German\.$/)
  expect(stripAgentPromptMetadata(prompt)).toBe('')
})

test('a skill with only an event names the language too', () => {
  // The event counts as attached data, not as the user's words, so the language is named and the
  // event follows it.
  const prompt = foldSkillIntoSeed('About this calendar event:\n- Title: Review', skill, 'de-DE')
  expect(prompt).toMatch(/\n<\/skill>\n\n.* German\.\n\nAbout this calendar event:\n- Title: Review$/)
  expect(stripAgentPromptMetadata(prompt)).toBe('')
})
