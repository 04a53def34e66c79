/*
 * Checks which origins are cleared, that a silent browser cannot hold up the caller, and that the
 * mark file carries an unfinished clearing over to later starts.
 */
import { expect, test, vi } from 'vitest'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { allowedStrovaneOrigins } from '../embedded-page/origins.ts'
import { clearWebSessionData, trackWebSessionUse } from './web-session.ts'

/**
 * Two addresses give three origins, since only the named host has a second form.
 */
const ORIGINS = allowedStrovaneOrigins(['https://www.viriroro.example', 'http://127.0.0.1:4870'])

test('the backend\'s pages may come from each of its hosts, with and without "www."', () => {
  expect([...ORIGINS]).toEqual([
    'https://www.viriroro.example',
    'https://viriroro.example',
    'http://127.0.0.1:4870',
  ])
})

test('a browser that never answers does not delay the sign-out', async () => {
  // This promise never settles, so only the deadline of 20 ms can end the wait.
  const clearData = vi.fn(() => new Promise<void>(() => undefined))
  await clearWebSessionData(Promise.resolve({ clearData }), ORIGINS, 20)
  expect(clearData).toHaveBeenCalledWith([...ORIGINS])
})

test('browser data that was left by a killed sign-out is cleared at the next start, unless the user is still signed in', async () => {
  const userDataFolder = temporaryFolder()
  const clearData = vi.fn(async () => undefined)
  let isSignedIn = true
  // Each call builds a new tracker over the same folder. Only the mark file passes from one to the
  // next, as after a restart.
  const start = () =>
    trackWebSessionUse({
      userDataFolder,
      webSession: async () => ({ clearData }),
      origins: ORIGINS,
      isSignedIn: () => isSignedIn,
    })
  // The mark is written, but the user is signed in at the next start, so nothing may be cleared.
  start().noteUser()
  await start().clearLeftovers()
  expect(clearData).not.toHaveBeenCalled()
  isSignedIn = false
  clearData.mockRejectedValueOnce(new Error('The browser is gone'))
  // The first round fails and keeps the mark, the second succeeds and removes it, and the last two
  // find no mark: two calls in all.
  for (let count = 0; count < 4; count++) await start().clearLeftovers()
  expect(clearData).toHaveBeenCalledTimes(2)
})
