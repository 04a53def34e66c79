import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { sessions } from '#local-backend/sessions.ts'
import { openAuthWorld, testKeychain } from '#tests/support/auth-world.ts'
import { waitFor } from '#tests/support/wait-for.ts'

const [YES, NO] = [0, 1]

const openWorld = async () => {
  const world = await openAuthWorld()
  const forge = () => ({ session_id: world.backend.store.of(sessions).open() })
  return { ...world, forge }
}

test('a link that nobody asked for never replaces a session', async () => {
  const { start, backend, forge, userDataFolder } = await openWorld()
  const own = { sessionId: 'own', email: 'own@mailmoor.example' }
  writeFileSync(join(userDataFolder, 'session-default'), testKeychain.encrypt(JSON.stringify(own)))
  const app = start()
  // The link that starts the application comes before its stored session is read.
  expect(await app.auth.handleCallback(forge())).toBe(false)
  await app.auth.loadSession()
  expect(await app.auth.handleCallback(forge())).toBe(false)
  expect([app.auth.getSessionId(), app.questions, backend.requests.all]).toEqual(['own', [], []])
  const next = start()
  await next.auth.loadSession()
  expect(next.auth.getSessionId()).toBe('own')
})

test('signed out, ten such links ask once, and a no holds until the user signs in here', async () => {
  const { start, backend, forge, tracked } = await openWorld()
  const app = start()
  const links = Array.from({ length: 10 }, () => app.auth.handleCallback(forge()))
  const question = await waitFor('the question', () => app.questions[0])
  expect(question.options).toMatchObject({
    title: 'Sign in as mara.ellison@mailmoor.example?',
    defaultButton: NO,
  })
  const asked = backend.requests.all.length
  expect(await app.auth.handleCallback(forge())).toBe(false)
  expect(backend.requests.all).toHaveLength(asked)
  question.answer(NO)
  expect(await Promise.all(links)).toEqual(Array(10).fill(false))
  expect(app.statuses().at(-1)).toBe('auth.loginCancelled')
  expect(tracked.at(-1)).toEqual(['auth_login_cancelled', { provider: 'azure' }])
  expect(await app.auth.handleCallback(forge())).toBe(false)
  expect([app.questions.length, app.auth.isLoggedIn()]).toEqual([1, false])
  expect(await start().auth.loadSession()).toBe(false)
})

test('a yes signs in, unless something else has happened since the question', async () => {
  const { start, forge } = await openWorld()
  const answerAfter = async (happens: (app: ReturnType<typeof start>) => unknown) => {
    const app = start()
    const handled = app.auth.handleCallback(forge())
    const question = await waitFor('the question', () => app.questions[0])
    await happens(app)
    question.answer(YES)
    return [await handled, app.auth.isLoggedIn()]
  }
  expect(await answerAfter(({ auth }) => auth.switchLoginEndpoint('enterprise'))).toEqual([false, false])
  expect(await answerAfter(({ auth }) => void auth.startLogin())).toEqual([false, false])
  expect(await answerAfter(({ auth }) => auth.logout())).toEqual([false, false])
  expect(await answerAfter(() => undefined)).toEqual([true, true])
})

test('an attempt that was left open stands behind a link for ten minutes', async () => {
  const { start, forge, backend } = await openWorld()
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() })
  try {
    const app = start()
    void app.auth.startLoginViaSelect()
    expect(await app.auth.handleCallback({ session_id: 'unknown' })).toBe(false)
    expect(await app.auth.handleCallback({ session_id: 'x; theme=dark' })).toBe(false)
    expect(backend.requests.all).toHaveLength(1)
    vi.setSystemTime(Date.now() + 10 * 60_000 + 1)
    for (const later of [app, start()]) {
      void later.auth.handleCallback(forge())
      await waitFor('the question', () => later.questions[0])
    }
  } finally {
    vi.useRealTimers()
  }
})
