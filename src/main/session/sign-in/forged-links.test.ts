/*
 * Plays links from the browser against applications with a local backend, and checks which links
 * sign in at once, which cause a question and which are turned down. Each test opens one world and
 * starts its applications there. They share the backend and the user data folder, so a later start
 * shows what an earlier one has stored. A question stays open until the test answers it, so a
 * pending handleCallback is awaited after the answer. Several waits accept a question or a
 * session, so that the wrong one of the two fails an assertion instead of running into a time-out.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { json } from '#local-backend/answers.ts'
import { sessions } from '#local-backend/sessions.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { followPage, openAuthWorld } from '#tests/support/auth-world.ts'
import { testKeychain } from '#tests/support/test-keychain.ts'
import { waitFor } from '#tests/support/wait-for.ts'

/**
 * Positions in the list of buttons that askAboutForeignSignIn passes: 0 signs in, 1 cancels.
 */
const [YES, NO] = [0, 1]

const openWorld = async () => {
  // Each call of forge opens a session that the backend really knows. A refused link therefore
  // fails because of the application's decision, not because its session is invalid.
  const world = await openAuthWorld()
  const forge = () => ({ session_id: world.backend.store.of(sessions).open() })
  return { ...world, forge }
}

test('a link that nobody asked for never replaces a session', async () => {
  const { start, backend, forge, userDataFolder } = await openWorld()
  const own = { sessionId: 'own', email: 'own@mailmoor.example' }
  // Puts a session on disk before the application starts, encrypted with the test keychain as the
  // application expects it.
  writeFileSync(join(userDataFolder, 'session-default'), testKeychain.encrypt(JSON.stringify(own)))
  const app = start()
  // The link that starts the application arrives before its stored session is read.
  expect(await app.auth.handleCallback(forge())).toBe(false)
  await app.auth.loadSession()
  expect(await app.auth.handleCallback(forge())).toBe(false)
  // Besides the kept session, this proves that neither link caused a question or reached the
  // backend.
  expect([app.auth.getSessionId(), app.questions, backend.requests.all]).toEqual(['own', [], []])
  // A second application reads the same folder, which shows that the stored session was not
  // overwritten either.
  const next = start()
  await next.auth.loadSession()
  expect(next.auth.getSessionId()).toBe('own')
})

test('without a session, ten such links cause one question, and a "no" holds until the user signs in here', async () => {
  const { start, backend, forge, tracked } = await openWorld()
  const app = start()
  // The ten calls start without waiting for each other, so they overlap while no question has been
  // answered yet.
  const links = Array.from({ length: 10 }, () => app.auth.handleCallback(forge()))
  const question = await waitFor('the question', () => app.questions[0])
  expect(question.options).toMatchObject({
    title: 'Sign in as mara.ellison@mailmoor.example?',
    defaultButton: NO,
  })
  // Counted while the question is open. The next link must be turned down without a further
  // request, and without waiting for the user's answer.
  const asked = backend.requests.all.length
  expect(await app.auth.handleCallback(forge())).toBe(false)
  expect(backend.requests.all).toHaveLength(asked)
  question.answer(NO)
  expect(await Promise.all(links)).toEqual(Array(10).fill(false))
  expect(app.statuses().at(-1)).toBe('auth.loginCancelled')
  expect(tracked.at(-1)).toEqual(['auth_login_cancelled', { provider: 'azure' }])
  // After the "no", a new link is refused without a second question.
  expect(await app.auth.handleCallback(forge())).toBe(false)
  expect([app.questions.length, app.auth.isLoggedIn()]).toEqual([1, false])
  // A fresh start finds no session, so the refused links left none on disk.
  expect(await start().auth.loadSession()).toBe(false)
})

test('a "yes" signs in, unless something else has happened since the question', async () => {
  const { start, forge } = await openWorld()
  // Runs one event between the question and its "yes". The result pairs what handleCallback
  // returned with whether the application is signed in, so [false, false] means that the "yes"
  // came too late.
  const answerAfter = async (happens: (app: ReturnType<typeof start>) => unknown) => {
    const app = start()
    const handled = app.auth.handleCallback(forge())
    const question = await waitFor('the question', () => app.questions[0])
    await happens(app)
    question.answer(YES)
    return [await handled, app.auth.isLoggedIn()]
  }
  expect(await answerAfter(({ auth }) => auth.switchLoginEndpoint('enterprise'))).toEqual([false, false])
  // Not awaited, because startLogin goes on waiting for the browser, which never answers here.
  expect(await answerAfter(({ auth }) => void auth.startLogin())).toEqual([false, false])
  expect(await answerAfter(({ auth }) => auth.logout())).toEqual([false, false])
  // The counterpart without an event: it shows that the three refusals above come from the events
  // and not from the link.
  expect(await answerAfter(() => undefined)).toEqual([true, true])
})

test.each([
  { link: 'a session id', page: 'select', isAsked: true },
  { link: 'a session id', page: 'provider', isAsked: true },
  { link: "a stranger's code", page: 'select', isAsked: true },
  { link: "a stranger's code", page: 'provider', isAsked: true },
  { link: 'a code without a state', page: 'provider', isAsked: true },
  { link: 'its own answer', page: 'select', isAsked: false },
  { link: 'its own answer', page: 'provider', isAsked: false },
] as const)(
  'while the $page page is open, $link is asked about: $isAsked',
  async ({ link, page, isAsked }) => {
    const { start, forge } = await openWorld()
    // The stranger is a second application with its own sign-in at the same backend, so its code
    // is genuine but belongs to another attempt.
    const [app, stranger] = [start(), start()]
    void stranger.auth.startLogin()
    void (page === 'select' ? app.auth.startLoginViaSelect() : app.auth.startLogin())
    const answerTo = async ({ pages }: typeof app) => followPage(await waitFor('the browser', () => pages[0]))
    // Takes the state out of the stranger's answer, so that the same code can be tried with and
    // without it.
    const [own, { state, ...foreign }] = await Promise.all([answerTo(app), answerTo(stranger)])
    // The first link adds a foreign session id to the application's own answer. Even the right
    // code or token beside it must not spare the user the question.
    const callbacks = {
      'a session id': { ...own, ...forge() },
      "a stranger's code": { ...foreign, ...(state && { state }) },
      'a code without a state': foreign,
      'its own answer': own,
    }
    // A link that fails must not make the attempt forget what it waits for.
    expect(await app.auth.handleCallback({ token: 'wrong' })).toBe(false)

    const handled = app.auth.handleCallback(callbacks[link])
    await waitFor('a question or a session', () => app.questions[0] ?? app.auth.getSession())
    // Checked before any answer is given: being signed in already means that nobody was asked.
    expect(app.auth.isLoggedIn()).toBe(!isAsked)
    // With a "yes", the links that are asked about succeed as well. The cases thus differ in the
    // question, not in the outcome.
    app.questions[0]?.answer(YES)
    expect(await handled).toBe(true)
  },
)

test('a token without a matching verifier causes a question, even while a provider page is open', async () => {
  const { start, backend, forge } = await openWorld()
  const app = start()
  void app.auth.startLogin()
  await waitFor('the browser', () => app.pages[0])
  // Makes the backend answer the exchange with a session although the attempt has no verifier:
  // startLogin keeps none. The decision to ask is then left to the application.
  backend.faults.plan('GET /api/auth', { answer: json(forge()) })
  const handled = app.auth.handleCallback({ token: "a stranger's" })
  await waitFor('a question or a session', () => app.questions[0] ?? app.auth.getSession())
  app.questions[0]?.answer(NO)
  expect([await handled, app.auth.isLoggedIn()]).toEqual([false, false])
})

// The semicolon would end the value in a cookie header and begin a second cookie named "theme".
// The id has to be refused before a request is built from it.
test('a session id that would add another cookie is never sent', async () => {
  const { start, backend } = await openWorld()
  expect(await start().auth.handleCallback({ session_id: 'x; theme=dark' })).toBe(false)
  expect(backend.requests.all).toEqual([])
})

// One millisecond on either side of ATTEMPT_LIFE_MS: after 599,999 ms the attempt is still under
// way, after 600,001 ms it is not.
test.each([
  [10 * 60_000 - 1, false],
  [10 * 60_000 + 1, true],
])('%i ms after its start, the answer of an attempt is asked about: %s', async (elapsedMs, isAsked) => {
  const { start } = await openWorld()
  // Replaces the clock but not the timers. The clock stands still between the jumps, so the
  // elapsed time is exact, while waitFor keeps working and the three-minute time-out of
  // waitForBrowser does not fire. It must come before startLogin, which records the start time.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() })
  afterUse(() => void vi.useRealTimers())
  const app = start()
  void app.auth.startLogin()
  const page = await waitFor('the browser', () => app.pages[0])
  vi.setSystemTime(Date.now() + elapsedMs)
  // Not awaited: in the second case the call stays pending on a question that this test leaves
  // unanswered.
  void app.auth.handleCallback(await followPage(page))
  await waitFor('a question or a session', () => app.questions[0] ?? app.auth.getSession())
  expect(app.auth.isLoggedIn()).toBe(!isAsked)
})
