/*
 * Runs UnsentPrompts on real files in a temporary folder. A further instance over the same folder
 * stands for the next start of the application, and one that is left without a close for a killed
 * one. An instance has to read before it keeps anything, because keep ignores what comes earlier.
 */
import { rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { UnsentAgentPrompt } from '#shared/types/agent-prompt.ts'
import { manualClock } from '#tests/support/manual-clock.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { UnsentPrompts } from './unsent-prompts.ts'

const NOTHING_SENT = { storeUnheard: async () => {}, readWaitingWords: async () => [] }

const says = (text: string): UnsentAgentPrompt => ({ projectId: 'p', text, images: [], files: [] })

test('the newest words outlive the application, no window replaces what it has not read, and sign-out ends them', async () => {
  const folder = temporaryFolder()
  const start = (userId: string) => {
    const prompts = new UnsentPrompts(folder, NOTHING_SENT)
    prompts.openForUser(userId)
    return prompts
  }
  const killed = start('ada')
  await killed.read()
  // Each call replaces the text that counts before the queue gets to a write, so the first two are
  // dropped.
  await Promise.all(['M', 'My', 'My salary?'].map(text => killed.keep([says(text)])))

  const next = start('ada')
  // This instance has not read yet. If it wrote the empty list, the saved words would be gone.
  await next.keep([])
  expect(await next.read()).toEqual([says('My salary?')])
  expect(await start('bob').read()).toEqual([])

  next.close()
  next.openForUser('ada')
  expect(await next.read()).toEqual([says('My salary?')])

  // Still running when forget starts. The empty list is queued after it, and so has the last word.
  const late = next.keep([says('And hers?')])
  await Promise.all([next.forget(), late])
  next.openForUser('bob')
  // A window can still tell what the user before has written.
  await next.keep([says('And hers?')])
  expect([await next.read(), await start('ada').read()]).toEqual([[], []])
})

test('what could not be written is written later, though the user writes nothing more', async () => {
  const folder = temporaryFolder()
  const clock = manualClock()
  const open = () => {
    const prompts = new UnsentPrompts(folder, NOTHING_SENT, clock)
    prompts.openForUser('ada')
    return prompts
  }
  const prompts = open()
  await prompts.read()
  const place = join(folder, 'agent-unsent')
  // A plain file in the place of the folder makes the write fail. keep resolves all the same, and
  // arms the retry timer.
  writeFileSync(place, 'in the way')
  await prompts.keep([says('My salary?')])
  rmSync(place)
  await clock.advance(5000)
  await expect.poll(() => open().read()).toEqual([says('My salary?')])
})

test('a message that was sent just before the application was killed is no longer in the box', async () => {
  const folder = temporaryFolder()
  const words = { projectId: 'p', words: 'My salary?' }
  const open = (sent: readonly (typeof words)[]) => {
    const prompts = new UnsentPrompts(folder, { ...NOTHING_SENT, readWaitingWords: async () => sent })
    prompts.openForUser('ada')
    return prompts
  }
  const killed = open([])
  await killed.read()
  const elsewhere = { ...says('My salary?'), projectId: 'q' }
  // Without a project it matches the words sent in any. Their 10 characters and the blank line are
  // cut off, which leaves "And hers?".
  const begun = { ...says('My salary?\n\nAnd hers?'), projectId: null }
  await killed.keep([says('My salary?'), elsewhere, begun])
  expect(await open([words]).read()).toEqual([elsewhere, { ...begun, text: 'And hers?' }])
})
