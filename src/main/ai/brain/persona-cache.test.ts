/*
 * Checks the persona cache on real files in a temporary folder: what is stored belongs to the user
 * who was signed in when the write began, and whatever cannot be read or written counts as nothing
 * stored.
 */
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { failedPersona } from './persona-answer.ts'
import { EmailBrainCache } from './persona-cache.ts'

const NOTHING = { persona: null, fetchedAt: null }
const PERSONA = failedPersona(new Error('offline'))

test('each user sees the last known persona, also after a new sign-in', async () => {
  const folder = temporaryFolder()
  const cache = new EmailBrainCache(folder)
  await cache.write(PERSONA, 1)
  // Without an open user nothing is written, not even the folder.
  expect([await cache.read(), readdirSync(folder)]).toEqual([NOTHING, []])

  cache.openForUser('ada')
  expect(await cache.read()).toEqual(NOTHING)
  // The user changes while this write is under way. It must still end in Ada's file, which the
  // last step reads, and never appear for Ben.
  const writing = cache.write(PERSONA, 5)
  cache.openForUser('ben')
  await writing
  expect(await cache.read()).toEqual(NOTHING)
  cache.close()
  expect(await cache.read()).toEqual(NOTHING)
  const next = new EmailBrainCache(folder)
  next.openForUser('ada')
  expect(await next.read()).toEqual({ persona: PERSONA, fetchedAt: 5 })
})

test('a missing or unusable persona file is not a failure', async () => {
  const folder = temporaryFolder()
  const cache = new EmailBrainCache(folder)
  const path = join(folder, 'email-brain/ada.json')
  cache.openForUser('ada')
  mkdirSync(join(folder, 'email-brain'))
  // Each content breaks one of the two conditions in `read`: a time that is no number, and a
  // persona that is no record.
  for (const content of [
    { fetchedAt: '5', persona: {} },
    { fetchedAt: 5, persona: null },
  ]) {
    writeFileSync(path, JSON.stringify({ schema: 1, ...content }))
    expect(await cache.read()).toEqual(NOTHING)
  }
  cache.openForUser('ben')
  // A folder in the place of the file makes both reading and writing impossible, yet neither call
  // may throw.
  mkdirSync(join(folder, 'email-brain/ben.json'))
  await cache.write(PERSONA, 5)
  expect(await cache.read()).toEqual(NOTHING)
})
