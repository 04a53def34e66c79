/*
 * Runs the home store against a server whose answers each test replaces while it runs, and moves
 * the time forward in seconds with `wait`. The tests follow one path: a snapshot arrives, sets the
 * banner and the progress bar, and decides whether another request is planned. `takeCalls` returns
 * the requests since it was last called, so a call whose result is dropped clears the earlier ones
 * before the part that counts. The expected numbers depend on the intervals in the code under
 * test: 3 seconds between requests while the server is learning, 30 when it is blocked or slow,
 * and 10 for the wait for a new list.
 */
import { expect, test } from 'vitest'
import { useEmailBrainStore } from '#renderer/brain/brain-store.ts'
import { exampleTodo } from '#tests/support/example-todo.ts'
import { openHeldHome } from '#tests/support/store/held-home.ts'

/**
 * Counts as running although the persona is ready, because `backfillAllReady` is still false.
 */
const RUNNING = {
  status: 'running',
  personaState: 'ready',
  mailboxMessageCount: null,
  personaError: null,
  backfillAllReady: false,
  percent: 42,
  stageLabel: null,
  accounts: ['ada@example.com'],
  step: 'replay',
  messagesWritten: 1200,
  messagesTotal: 3000,
}
/**
 * The end is recognised by `backfillAllReady` together with the "ready" persona taken from
 * RUNNING, not by the status or the percentage.
 */
const DONE = { ...RUNNING, status: 'ready', backfillAllReady: true, percent: 100, step: 'done' }
const LIST = {
  todoCount: 0,
  source: 'empty',
  changed: true,
  taxonomy: null,
  refreshState: 'ready',
  openGeneration: 0,
}

/** The test can change the server's answers at any time. */
const openColdStart = (first: object | undefined) => {
  const server = { coldStart: first, retry: undefined as object | undefined }
  const home = openHeldHome({
    now: '2026-03-11T12:00:00Z',
    answers: {
      // A function, so that a changed `server.coldStart` takes effect with the next request.
      homeColdStart: () => server.coldStart,
      homeColdStartRetry: () => server.retry,
      homeRefreshTodos: true,
      rebuild: true,
      homeTodosCached: { ...LIST, todos: [], snapshotVersion: 'first' },
    },
  })
  return { ...home, server }
}

test('the progress bar only grows, and the to-dos appear with the new list', async () => {
  const { home, server, takeCalls, wait } = openColdStart(RUNNING)
  // An old to-do alone does not keep the list visible. That also takes a rebuild, which this test
  // does not start.
  home.shell.setTodos([exampleTodo({ id: 'old', updatedAt: '2026-03-11T11:00:00Z' })])
  await home.init()
  expect([home.coldStartSuppressesTodos, home.coldStartMessageCountText]).toEqual([
    true,
    '1,200 of 3,000 messages',
  ])
  expect(home.coldStartSteps.map(({ status }) => status)).toEqual(['done', 'active', 'pending'])

  const shown = [home.displayedColdStartPercent]
  // Records the bar after each second, so that a short step back in between would be noticed too.
  const watchFor = async (seconds: number) => {
    for (let second = 0; second < seconds; second++) {
      await wait(1)
      shown.push(home.displayedColdStartPercent)
    }
    return home.displayedColdStartPercent
  }
  // The bar waits 5 seconds on an unchanged percentage before it creeps ahead.
  expect(await watchFor(4)).toBe(42)
  // By now the lead has reached its maximum of 8 points, so the bar approaches 42 + 8 = 50.
  const aheadOfPlateau = await watchFor(200)
  expect(aheadOfPlateau).toBeGreaterThan(45)
  expect(aheadOfPlateau).toBeLessThan(51)
  server.coldStart = { ...RUNNING, percent: 94 }
  // The checkpoint at 95 less the margin of 1 allows no lead here, however long the server pauses.
  expect(await watchFor(60)).toBeCloseTo(94, 0)
  // The next step begins only when the server reports it.
  server.coldStart = { ...RUNNING, percent: 60 }
  await watchFor(20)
  // The list equals its sorted copy only if no value is lower than the one before, even after the
  // server went from 94 back to 60.
  expect(shown).toEqual(shown.toSorted((one, other) => one - other))

  takeCalls()
  server.coldStart = DONE
  // One polling interval, so the finished snapshot has just been read.
  await wait(3)
  expect(takeCalls()).toContain('homeRefreshTodos')
  expect([
    home.displayedColdStartPercentInt,
    home.showColdStartSuccess,
    home.coldStartSuppressesTodos,
  ]).toEqual([100, true, true])
  home.shell.setTodos([exampleTodo({ id: 'new', updatedAt: '2026-03-11T12:00:00Z' })])
  // No `wait` is needed, because the watcher on the to-dos runs synchronously.
  expect([home.coldStartSuppressesTodos, home.showColdStartBanner]).toEqual([false, false])
  await wait(60)
  expect([home.showColdStartSuccess, takeCalls()]).toEqual([false, []])
})

test('existing to-dos stay while the assistant learns again, and while it then goes through the mail', async () => {
  // A running snapshot during a rebuild is stored as null if there are to-dos, so these must be
  // set and the rebuild started before the home opens.
  const { home, server, push, wait } = openColdStart({ ...RUNNING, personaState: 'generating' })
  home.shell.setTodos([exampleTodo({ updatedAt: '2026-03-11T11:00:00Z' })])
  const brain = useEmailBrainStore()
  brain.attach()
  await brain.rebuild()
  await home.init()
  await wait(10)
  expect([home.coldStartSuppressesTodos, home.todosFeedState]).toEqual([false, 'ready'])

  server.coldStart = RUNNING
  // The rebuild is over, but its phase is still set. The phase, not `rebuilding`, marks the
  // snapshot as learning again.
  push('emailBrainRebuildState', { rebuilding: false, phase: 'ready', percent: 100, error: null })
  await home.init()
  expect([brain.rebuilding, home.coldStartSuppressesTodos]).toEqual([false, false])
})

test('if the new list never arrives, the old one shows again', async () => {
  const { home, server, wait } = openColdStart(RUNNING)
  await home.init()
  server.coldStart = DONE
  // The end is read after 3 seconds, and the wait for the list lasts until second 13. So the list
  // is still hidden at second 4 and back at second 14.
  await wait(4)
  expect(home.coldStartSuppressesTodos).toBe(true)
  await wait(10)
  expect(home.coldStartSuppressesTodos).toBe(false)
})

test('if the cold start ends while the home is hidden, its list appears without a message', async () => {
  const { home, server, takeCalls, wait } = openColdStart(RUNNING)
  await home.init()
  home.pause()
  takeCalls()
  server.coldStart = DONE
  await wait(60)
  expect(takeCalls()).toEqual([])
  home.resume()
  const flashes: boolean[] = []
  // The message would stay for 3 seconds, so a look every second cannot miss it.
  for (let second = 0; second < 10; second++) {
    await wait(1)
    flashes.push(home.showColdStartSuccess)
  }
  expect(flashes).not.toContain(true)
  expect(takeCalls().filter(name => name === 'homeRefreshTodos')).toHaveLength(1)

  // The home was hidden again before the list had arrived.
  home.pause()
  // Coming back repeats the interrupted request for the list, but must not show the message.
  home.resume()
  expect([home.coldStartTodosReloadPending, home.showColdStartSuccess]).toEqual([true, false])
  home.shell.setTodos([exampleTodo()])
  expect(home.coldStartTodosReloadPending).toBe(false)
})

test("after a failure, the server is asked again only at the user's request", async () => {
  const { home, server, takeCalls, wait } = openColdStart({ ...RUNNING, status: 'failed' })
  await home.init()
  takeCalls()
  await wait(120)
  expect([home.coldStartFailed, home.showColdStartBanner, takeCalls()]).toEqual([true, true, []])

  // `server.retry` is still undefined, so this attempt fails and the earlier failure is restored.
  await home.onColdStartRetry()
  expect([home.coldStartFailed, home.coldStartRetrying]).toEqual([true, false])
  server.retry = { ...RUNNING, percent: 5 }
  await home.onColdStartRetry()
  expect([home.coldStartFailed, home.coldStartActive, home.displayedColdStartPercentInt]).toEqual([
    false,
    true,
    5,
  ])
  takeCalls()
  await wait(3)
  expect(takeCalls()).toEqual(['homeColdStart'])
})

test.each([
  ['still hidden', false],
  ['on show again', true],
])('a retry whose answer arrives while the home is %s is followed', async (_, isBack) => {
  const { home, server, wait } = openColdStart({ ...RUNNING, status: 'failed' })
  await home.init()
  // Keeps the retry unanswered until the home has been hidden. Hiding begins a new generation, so
  // the answer itself is not applied but leads to a new question, at once or when the home is
  // back.
  const answer = Promise.withResolvers<object>()
  server.retry = answer.promise
  const trying = home.onColdStartRetry()
  home.pause()
  if (isBack) home.resume()
  server.coldStart = { ...RUNNING, percent: 5 }
  answer.resolve(server.coldStart)
  await trying
  home.resume()
  await wait(1)
  expect([home.coldStartFailed, home.coldStartActive]).toEqual([false, true])
})

test.each([
  ['no_bound_mailbox', 1],
  ['insufficient_mail', 0],
])(
  'after an account is connected, a cold start that is blocked for %s causes %i immediate requests',
  async (reason, count) => {
    const { home, push, takeCalls, wait } = openColdStart({ ...RUNNING, personaState: reason })
    await home.init()
    expect([home.coldStartBlocked, home.coldStartSuppressesTodos]).toEqual([reason, true])
    takeCalls()
    push('mailAccountsUpdated', { accounts: [{ id: 'gmail-ada@example.com' }], source: 'server' })
    await wait(1)
    // A blocked server is otherwise asked after 30 seconds, so a request within the first second
    // comes from the account report.
    expect(takeCalls().filter(name => name === 'homeColdStart')).toHaveLength(count)
    home.shell.setTodos([exampleTodo({ updatedAt: '2026-03-11T11:00:00Z' })])
    expect(home.coldStartSuppressesTodos).toBe(false)
  },
)

test('an unknown state hides no to-dos', async () => {
  for (const answer of [undefined, { ...RUNNING, status: 'unknown' }]) {
    const { home, takeCalls, wait } = openColdStart(answer)
    await home.init()
    takeCalls()
    // Neither answer plans another request.
    await wait(60)
    expect([home.coldStartSuppressesTodos, takeCalls()]).toEqual([false, []])
  }
})

test('a server that never answers is soon asked less often', async () => {
  const { home, push, takeCalls, wait } = openColdStart(undefined)
  await home.init()
  // Without an answer, opening the home plans no further request. The account report starts the
  // polling.
  push('mailAccountsUpdated', { accounts: [{ id: 'gmail-ada@example.com' }], source: 'server' })
  // The 200 quick requests end after about 597 seconds. From then on 30 seconds lie between two,
  // which makes two in the minute that follows.
  await wait(700)
  takeCalls()
  await wait(60)
  expect(takeCalls()).toEqual(['homeColdStart', 'homeColdStart'])
})

test('the list does not show as empty while it is unknown whether the server is still learning', async () => {
  const { home, server } = openColdStart(undefined)
  const first = Promise.withResolvers<object>()
  server.coldStart = first.promise
  const opening = home.init()
  await home.shell.loadCachedTodos()
  // The cached list is empty and refreshed, so the unanswered question about the cold start is
  // what still keeps the feed loading.
  home.shell.todosRefreshState = 'ready'
  expect([home.todoSections, home.todosFeedState]).toEqual([[], 'loading'])
  first.resolve(DONE)
  await opening
  expect([home.todosFeedState, home.todosFallbackTitle]).toEqual(['empty', 'Nothing to do'])
})
