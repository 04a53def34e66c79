/*
 * Drives the bridge from end to end: a page API on an in-memory host calls the registered
 * handlers, and pushes travel back through the same host. Each call to openPage builds a separate
 * window with its own maximized state, so the tests can tell which window was acted on. They cover
 * how failures are returned, how calls are measured, the saving of drafts before quitting, start
 * values, subscriptions and the types of the handlers.
 */
import { expect, test } from 'vitest'
import { createPageApi } from '#bridge/page-api.ts'
import { drainBoundaryStats } from '#main/foundation/boundary-stats.ts'
import { quitDraftFlush } from '#main/foundation/quit-draft-flush.ts'
import type { PlatformWindow } from '#platform/window-types.ts'
import { createMemoryHost } from '#tests/support/memory-host.ts'
import { windowHandlers } from './desktop/window-handlers.ts'
import { crashHandlers } from './diagnostics/crash-handlers.ts'
import { pageReceivers } from './page-receivers.ts'
import { pushEvent } from './push-event.ts'
import { answerPageCalls, type BridgeHandlers, type HandlersOf } from './registrar.ts'

const silentLog = { debug() {}, info() {}, warn() {}, error() {} }
let lastId = 0

const applicationOf = (getVersion: () => string) => ({ getVersion, getStrovaneUrl: async () => '' })

/** Opens a window with its page, connected to these handlers. */
const openPage = (
  handlers: Partial<BridgeHandlers> = {},
  maximize = async (): Promise<void> => {},
  startValues = {},
) => {
  const answered = {
    app: applicationOf(() => '1.0.0'),
    crash: crashHandlers,
    window: windowHandlers({ openApplicationMenu: () => undefined }),
  }
  const sent: unknown[] = []
  const receivers = { ...pageReceivers, perfPong: (_window: unknown, ...args: unknown[]) => sent.push(args) }
  // Handlers passed by a test are spread last and so replace a whole group, not single methods in
  // it.
  const calls = answerPageCalls({ ...answered, ...handlers }, receivers, silentLog)
  let isMaximized = false
  // These callbacks name window before it is declared. That works because they run only when the
  // page calls or sends, and the window in turn needs the push made here.
  const { host, push } = createMemoryHost(
    async (channel, args) => calls.call(window, channel, args),
    startValues,
    (channel, args) => calls.send(window, channel, args),
  )
  const window = {
    id: ++lastId,
    push,
    isMaximized: () => isMaximized,
    maximize: async () => {
      // Awaited first, so a rejected maximize leaves the window unmaximized.
      await maximize()
      isMaximized = true
    },
    restore: async () => {
      isMaximized = false
    },
  } as Partial<PlatformWindow> as PlatformWindow
  return { window, sent, api: createPageApi(host) }
}

test('a call acts on the window that makes it', async () => {
  const first = openPage()
  const second = openPage()
  expect(await first.api.window.toggleMaximize()).toEqual({ success: true, data: true })
  expect(await first.api.window.isMaximized()).toBe(true)
  expect(await second.api.window.isMaximized()).toBe(false)
  await first.api.window.toggleMaximize()
  expect(await first.api.window.isMaximized()).toBe(false)
})

test('an expected failure is returned in the envelope, and any other rejects only its own call', async () => {
  const { api } = openPage(
    {
      app: applicationOf(() => {
        throw new Error('no version')
      }),
    },
    () => Promise.reject(new Error('the window is gone')),
  )
  expect(await api.window.toggleMaximize()).toEqual({
    success: false,
    error: { message: 'the window is gone' },
  })
  const [version, isMaximized] = await Promise.allSettled([api.app.getVersion(), api.window.isMaximized()])
  expect(version).toMatchObject({ status: 'rejected', reason: { message: 'no version' } })
  expect(isMaximized).toEqual({ status: 'fulfilled', value: false })
})

test('every call is measured, and a failed one without its size', async () => {
  let getVersion = () => 'x'.repeat(10_000)
  const { api } = openPage({ app: applicationOf(() => getVersion()) })
  // Empties the counters, so that only the next call is counted.
  drainBoundaryStats()
  await api.app.getVersion()
  // The 10,000 characters count two bytes each, about 20 kB.
  expect(drainBoundaryStats()).toMatchObject({ ipc_calls: 1, ipc_max_kb: 20 })
  getVersion = () => {
    throw new Error('no version')
  }
  await expect(api.app.getVersion()).rejects.toThrow('no version')
  // The failed call is still counted, but has no result to measure.
  expect(drainBoundaryStats()).toMatchObject({ ipc_calls: 1, ipc_max_kb: 0 })
})

test('before the end every window stores what is being typed, and a failure does not prevent the answer', async () => {
  const pages = [openPage(), openPage()]
  const stored: string[] = []
  const { registerQuitDraftFlush } = (pages[0] as (typeof pages)[0]).api.app
  registerQuitDraftFlush(async () => {
    // The delay makes the flush wait for a store that is still running, well within its budget of
    // 5,000 ms.
    await new Promise(resolve => setTimeout(resolve, 20))
    stored.push('a letter')
  })
  registerQuitDraftFlush(() => Promise.reject(new Error('the disk is full')))
  registerQuitDraftFlush(() => {
    throw new Error('no editor')
  })
  // Registering returns a function that removes the callback; called at once, it keeps this text
  // from being stored.
  registerQuitDraftFlush(() => stored.push('of a closed editor'))()
  const flush = (budgetMs: number) =>
    quitDraftFlush.flush(
      {
        getTargets: () => pages.map(({ window: { id, push } }) => ({ id, send: push })),
        drainMain: async () => ({ pending: 0, timedOut: false }),
        log: silentLog,
      },
      'test',
      budgetMs,
    )
  // Malformed requests must not run the callbacks: otherwise a letter would be stored more than
  // once.
  for (const odd of ['text', { requestId: 7 }, undefined]) {
    pages[0]?.window.push('appQuitDraftFlushRequest', odd)
  }
  // The second page registered nothing and still acknowledges, hence two of two.
  const answered = { windows: 2, acked: 2, rendererTimedOut: false }
  expect(await flush(5_000)).toMatchObject({ ...answered, loss: null })
  expect(stored).toEqual(['a letter'])
  // Callbacks stay registered between flushes. With this one added the loss is send; once the
  // draft callback is registered too, draft is reported.
  registerQuitDraftFlush(() => 'send')
  expect(await flush(5_000)).toMatchObject({ ...answered, loss: 'send' })
  registerQuitDraftFlush(async () => 'draft')
  expect(await flush(5_000)).toMatchObject({ ...answered, loss: 'draft' })
})

test('a page answers each ping with its number', () => {
  const { window, sent } = openPage()
  window.push('perfPing', 7)
  expect(sent).toEqual([[7]])
})

test('a reader window knows its e-mail, or that nobody named one', () => {
  const mail = { accountId: 'gmail-a', emailId: '1' }
  // An empty thread id becomes null, while a missing e-mail id makes the whole value null.
  const cases: [given: unknown, init: unknown][] = [
    [
      { ...mail, threadId: '', folderId: 'inbox' },
      { ...mail, threadId: null, folderId: 'inbox' },
    ],
    [{ accountId: 'gmail-a', threadId: 't' }, null],
    [undefined, null],
  ]
  for (const [emailDetailInit, init] of cases) {
    expect(openPage({}, undefined, { emailDetailInit }).api.emailDetailInit).toEqual(init)
  }
})

test('every subscription gets every push until it is removed', () => {
  const { api, window } = openPage()
  const heard: string[] = []
  const listener = (maximized: boolean) => heard.push(`first ${maximized}`)
  // The same function is subscribed twice and counts as two. After the first push three entries
  // are heard; removing one subscription, even twice, leaves two for the second push.
  const removeOne = api.window.onMaximizeChanged(listener)
  api.window.onMaximizeChanged(listener)
  api.window.onMaximizeChanged(maximized => heard.push(`second ${maximized}`))

  pushEvent([window], 'window', 'onMaximizeChanged', true)
  removeOne()
  removeOne()
  pushEvent([window], 'window', 'onMaximizeChanged', false)
  expect(heard).toEqual(['first true', 'first true', 'second true', 'first false', 'second false'])
})

test('nothing inside the page can change the bridge', () => {
  const { api } = openPage()
  expect(Object.isFrozen(api) && Object.isFrozen(api.window)).toBe(true)
})

test('the type check finds missing and additional handlers', () => {
  // An expected error that does not occur is itself an error, so the type check fails once either
  // mistake is accepted. The last line only uses both values at run time.
  const getVersion = () => '1.0.0'
  // @ts-expect-error: nobody answers `getVersion`.
  const tooFew: HandlersOf<'app'> = {}
  // @ts-expect-error: no page can call `getColour`.
  const tooMany: HandlersOf<'app'> = { getVersion, getColour: getVersion }
  expect({ ...tooFew, ...tooMany }).toHaveProperty('getVersion')
})
