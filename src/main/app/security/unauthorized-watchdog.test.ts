/*
 * Lets clients be refused by a test backend and counts the session checks that follow. The steps
 * share one watchdog and build on each other: a session must be loaded before a refusal counts,
 * and the time of the first check decides about the later ones.
 */
import { expect, test, vi } from 'vitest'
import { json } from '#local-backend/answers.ts'
import { sessions } from '#local-backend/sessions.ts'
import { VURaziClient } from '#main/foundation/http/client.ts'
import { setVURaziUnauthorizedObserver } from '#main/foundation/http/observers.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { openAuthWorld } from '#tests/support/auth-world.ts'
import { createUnauthorizedWatchdog } from './unauthorized-watchdog.ts'

const CHECK = 'GET /api/is_login'

test('many refused requests check the session once a minute', async () => {
  // Only `performance` is faked, so the minute passes at once while real timers keep running.
  vi.useFakeTimers({ toFake: ['performance'] })
  afterUse(() => vi.useRealTimers())
  const { backend, tracked, start } = await openAuthWorld()
  const { auth } = start({ VEDOVUD_SESSION_ID: backend.store.of(sessions).open() })
  setVURaziUnauthorizedObserver(createUnauthorizedWatchdog(auth))
  afterUse(() => setVURaziUnauthorizedObserver(null))
  const ask = async (status: number, times: number) => {
    backend.faults.plan('GET /api/user', { answer: json({}, status) }, times)
    const address = `${backend.origins.default}/api/user`
    await Promise.all(
      Array.from({ length: times }, () => new VURaziClient({ withAuth: true }, auth).get(address)),
    )
  }
  const rechecks = () => tracked.filter(([name]) => name === 'auth_session_recheck_triggered')

  // Nobody is logged in yet, so these refusals are ignored.
  await ask(401, 2)
  expect(rechecks()).toEqual([])
  await auth.loadSession()
  await ask(500, 2)
  expect(rechecks()).toEqual([])

  await ask(401, 20)
  await backend.requests.waitFor(CHECK, 2)
  expect(rechecks()).toEqual([['auth_session_recheck_triggered', { source: 'http_401' }]])
  // The check must have ended, or else it could suppress the next refusals instead of the
  // cooldown.
  await expect.poll(() => tracked.at(-1)).toEqual(['auth_session_validated', { valid: true }])

  vi.advanceTimersByTime(59_000)
  await ask(401, 1)
  expect(rechecks()).toHaveLength(1)
  // Now 61 seconds have passed since the check. The ignored refusal at 59 seconds has not
  // restarted the minute.
  vi.advanceTimersByTime(2_000)
  await ask(401, 1)
  await backend.requests.waitFor(CHECK, 3)
  expect(rechecks()).toHaveLength(2)
})
