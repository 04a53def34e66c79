/*
 * Runs `DbWorkerClient` and the store proxies against real threads that serve a small note store.
 * Tests get a client and its proxy from `start`, crash or block the thread through the fixture's
 * own methods, and follow restarts through collected log lines, since the client does not expose
 * its attempts. Folder, log lines and the list of clients are new for each test, and the teardown
 * ends whatever clients were started.
 */
import { spawnSync } from 'node:child_process'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { afterEach, beforeEach, expect, expectTypeOf, test, vi } from 'vitest'
import type { NoteStores } from '#db-worker/fixtures/note-stores.ts'
import { toLogLine } from '#shared/log-line.ts'
import type { Log, LogWriter } from '#shared/types/log.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import {
  createOpQueueStorageProxy,
  createSegmentStoreProxy,
  createSqliteStorageProxy,
  type RemoteFileStore,
  type RemoteStore,
} from './store-proxies.ts'
import { DbWorkerClient } from './worker-client.ts'

/**
 * The proxy type built from the fixture's store, so that methods such as `crash` are type-checked.
 * `createSqliteStorageProxy` is typed for the real mail store, hence the cast in `start`; at run
 * time the proxy forwards these names like others.
 */
type Notes = RemoteFileStore<NoteStores['sqlite']>

const workerPath = fileURLToPath(new URL('../../../db-worker/fixtures/note-worker.ts', import.meta.url))

let folder: string
let lines: string[]
let clients: DbWorkerClient[]

beforeEach(() => {
  folder = temporaryFolder()
  lines = []
  clients = []
})
afterEach(async () => {
  await Promise.all(clients.map(client => client.terminate()))
})

/**
 * Starts a thread but opens no file; the test does that with `open`. Passing a logger also makes
 * `init` ask the thread for debug lines, on which some tests rely. A second call within a test
 * shares the folder and the log lines.
 */
const start = (options: { memoryLimitMb?: number } = {}) => {
  const note: LogWriter = (...words) => void lines.push(toLogLine(...words))
  const logger: Log = { debug: note, info: note, warn: note, error: note }
  const client = new DbWorkerClient({
    baseDir: folder,
    logsDir: join(folder, 'logs'),
    logger,
    workerPath,
    ...options,
  })
  clients.push(client)
  return { client, notes: createSqliteStorageProxy(client) as unknown as Notes }
}

const logged = (words: string) => lines.filter(line => line.includes(words)).length

/**
 * Turns a rejection into a value, so `Promise.all` can collect several failures instead of
 * stopping at the first. A call that succeeds gives a text, which fails the checks for an `Error`.
 */
const reasonOf = async (call: Promise<unknown>): Promise<unknown> =>
  call.then(
    () => 'answered',
    error => error,
  )

test('calls are answered in their order, also those sent before the thread is ready', async () => {
  const { client, notes } = start()
  const onWritten = vi.fn()
  notes.setOnEmailsWritten(onWritten)
  const opening = notes.open('a')
  const answers: unknown[] = []
  // These calls go through the client because the proxy refuses calls until `open` has finished.
  // The request to open was posted just before, so the thread finds it ahead of them.
  const calls = Array.from({ length: 500 }, (_, index) => [
    client
      .call('sqlite', 'write', [`note ${index}`])
      .then(id => answers.push([id, onWritten.mock.calls.length])),
    client.call('sqlite', 'count', []).then(count => answers.push(count)),
  ])
  // No answer can be handled before this turn ends, so the 1,000 calls and the request to open are
  // all still pending.
  expect(client.pendingRpcCount).toBeGreaterThanOrEqual(1_000)
  await Promise.all([opening, ...calls.flat()])
  // Each write is paired with the number of written events seen when its answer arrived. The first
  // round gives [1, 1] and then the count 1, so an event must arrive before the answer to its
  // write.
  expect(answers).toEqual(Array.from({ length: 500 }, (_, n) => [[n + 1, n + 1], n + 1]).flat())
  expect([client.pendingRpcCount, logged('[Notes] written id:500')]).toEqual([0, 1])
  expect(
    await (createOpQueueStorageProxy(client) as unknown as RemoteStore<NoteStores['opqueue']>).longest(),
  ).toBe(8)
})

test.each([
  ['an uncaught error', 'crash', {}],
  ['its memory limit', 'exhaustMemory', { memoryLimitMb: 40 }],
])('a thread that died of %s fails its calls and is open again by itself', async (_, method, options) => {
  const { client, notes } = start(options)
  const reopened = vi.fn()
  client.onReopened(reopened)
  await notes.open('a')
  await notes.write('kept')
  // The thread may answer the first call before it dies.
  const [, ...reasons] = await Promise.all(
    [client.call('sqlite', method, []), notes.wait(60_000), notes.count()].map(reasonOf),
  )
  // The long wait and the count queued behind it can only end by failing with the thread.
  expect(reasons.every(reason => reason instanceof Error)).toBe(true)
  expect(notes.isOpen).toBe(false)
  // The proxy refuses by itself while the client is not serving. A direct call skips that check
  // and gets the client's own message.
  expect(String(await reasonOf(notes.count()))).toContain('storage not open method:count')
  expect(String(await reasonOf(client.call('opqueue', 'longest', [])))).toContain('db-worker is terminated')

  await waitFor('the file to open again', () => notes.isOpen, 40_000)
  // The count of 1 shows that the same file was opened again. The listener ran once, so the first
  // opening did not trigger it.
  expect([
    await notes.count(),
    reopened.mock.calls.length,
    logged('restarting crashed worker attempt:1'),
  ]).toEqual([1, 1, 1])
})

test('the fourth crash within a minute is the last', async () => {
  const { client, notes } = start()
  await notes.open('a')
  await notes.write('kept')
  client.onReopened(() => {
    // A listener that fails counts as a failed restart, like a file that does not open.
    throw new Error('The listener has failed')
  })
  const onLost = vi.fn()
  client.onLost(onLost)
  // The thread may die before its answer is out.
  await reasonOf(notes.crash())
  await waitFor('the client to give up', () => logged('DB unavailable until re-login') === 1, 40_000)
  // The real crash starts restart 1. Its failing listener makes the client end that thread, which
  // leads to restart 2 and likewise 3. The fourth exit finds three restarts within the minute and
  // gives up, so the listener has failed three times.
  expect(logged('re-init after restart failed reason:The listener has failed')).toBe(3)
  expect(onLost).toHaveBeenCalledOnce()
  expect(String(await reasonOf(client.call('sqlite', 'count', [])))).toContain('db-worker is terminated')
  expect(String(await reasonOf(client.init('a')))).toContain('db-worker is terminated')
  expect(await start().notes.open('a')).toBeUndefined()
})

test('a file that is opened while the thread is being replaced still opens, also after another crash', async () => {
  const { client, notes } = start()
  await notes.open('a')
  const crash = async (times: number) => {
    await reasonOf(notes.crash())
    await waitFor('the end of the thread', () => logged('worker exited UNEXPECTEDLY') === times, 40_000)
  }
  await crash(1)
  // No thread exists at this moment, so the request waits for the next one. The restart timer
  // reads the user only when it fires and therefore opens "b" as well; the proxy counts as open
  // once that restart has finished.
  await notes.open('b')
  await waitFor('the file to open', () => notes.isOpen, 40_000)
  await notes.write('of b')
  await crash(2)
  await waitFor('the file to open again', () => notes.isOpen, 40_000)
  // The note was written to "b" and none to "a", so 1 proves that the second restart opened the
  // latest user's file.
  expect(await notes.count()).toBe(1)

  await crash(3)
  // The restart is still pending, so this call waits for a thread that `terminate` then cancels.
  // It must be rejected, or it would wait for ever.
  const opening = reasonOf(client.init('c'))
  await client.terminate()
  expect(String(await opening)).toContain('db-worker is terminated')
})

test('a client that is ended at any point leaves nothing behind that keeps the process alive', () => {
  const modules = ['./worker-client.ts', './store-proxies.ts'].map(
    path => new URL(path, import.meta.url).href,
  )
  // A separate process is needed to see whether it ends by itself. Its clients end before the
  // thread is ready, during a replacement, and after a reopened file. The interval keeps the
  // process running meanwhile, because the restart timer is unreferenced; once it is cleared, a
  // leftover thread would hold the process until the timeout.
  const script = `
    const [{ DbWorkerClient }, { createSqliteStorageProxy }] = await Promise.all(${JSON.stringify(modules)}.map(m => import(m)))
    const quiet = { debug() {}, info() {}, warn() {}, error() {} }
    const start = () => new DbWorkerClient({ baseDir: ${JSON.stringify(folder)}, logsDir: ${JSON.stringify(folder)},
      logger: quiet, workerPath: ${JSON.stringify(workerPath)} })
    const alive = setInterval(() => {}, 1_000)
    const beforeReady = start()
    const opening = beforeReady.init('a').catch(error => error.message)
    await Promise.all([beforeReady.terminate(), beforeReady.terminate()])
    console.log(await opening)
    const replaced = start()
    await replaced.init('a')
    await replaced.call('sqlite', 'crash', []).catch(() => {})
    while (!replaced.isTerminated) await new Promise(resolve => setTimeout(resolve, 5))
    await replaced.terminate()
    const replayed = start()
    await replayed.init('a')
    await replayed.call('sqlite', 'crash', []).catch(() => {})
    while (!replayed.isTerminated) await new Promise(resolve => setTimeout(resolve, 5))
    await replayed.init('a')
    await replayed.terminate()
    clearInterval(alive)
    console.log('done')`
  const file = join(folder, 'client.mjs')
  writeFileSync(file, script)
  const run = spawnSync(process.execPath, [file], {
    encoding: 'utf8',
    timeout: 50_000,
  })
  expect(run.stderr).toBe('')
  expect(run.stdout).toMatch(/^db-worker exited before ready code:\d\ndone\n$/)
  // A run that hits the timeout is killed by a signal, so null means that the process ended on its
  // own.
  expect(run.signal).toBeNull()
})

test('a slow call holds up the calls behind it, not the main loop', async () => {
  const { client, notes } = start()
  await notes.open('a')
  const slow = notes.block(2_000)
  const behind = notes.count()
  let turns = 0
  const ticking = setInterval(() => turns++, 5)
  expect(client.pendingRpcCount).toBe(2)
  await Promise.all([slow, behind])
  clearInterval(ticking)
  // Two seconds leave room for about 400 ticks, so the low bound tolerates a busy machine, while a
  // blocked main loop would hardly tick.
  expect(turns).toBeGreaterThan(5)
})

test('odd calls get their own answer, and the next one works', async () => {
  const { client, notes } = start()
  expect(String(await reasonOf(client.call('sqlite', 'count', [])))).toContain(
    'store not initialized store:sqlite',
  )
  await client.deleteDb()
  await notes.open('a')
  await notes.write('twice')

  // The first call fails on this side, because a function cannot be cloned into a message; the
  // second fails on the thread, over its result. The last one repeats the note written above and
  // shows that an error's `code` survives the crossing.
  const cases: [call: Promise<unknown>, reason: object][] = [
    [client.call('sqlite', 'echo', [() => 1]), { name: 'DataCloneError' }],
    [notes.uncopyable(), { name: 'DataCloneError' }],
    [client.call('mail', 'x', []), { message: 'db-worker: store not initialized store:mail' }],
    [
      client.call('sqlite', 'toString', []),
      { message: 'db-worker: unknown method store:sqlite method:toString' },
    ],
    [notes.throwText(), { message: 'only a text', name: 'Error' }],
    [notes.write('twice'), { code: 'SQLITE_CONSTRAINT_UNIQUE' }],
  ]
  for (const [call, reason] of cases) expect(await reasonOf(call)).toMatchObject(reason)

  // Structured cloning keeps `undefined` and a `Map`, which JSON would lose.
  expect(await notes.echo(undefined, null, [], '')).toEqual([undefined, null, [], ''])
  expect(await notes.map()).toEqual(new Map([['a', 1]]))
  expect(await notes.read(1)).toEqual({ id: 1, text: 'twice' })
  await notes.open('b')
  expect(await notes.count()).toBe(0)
  await notes.deleteDatabase()
  expect(notes.isOpen).toBe(false)
})

test('an awaited proxy is the proxy, and no message is sent', async () => {
  const { client, notes } = start()
  // Awaiting reads `then`. Were that name forwarded, the proxy would pass for a promise and the
  // await would never settle with the proxy itself.
  expect(await Promise.resolve(notes)).toBe(notes)
  const segments = createSegmentStoreProxy(client)
  expect(await Promise.resolve(segments)).toBe(segments)
  expect(`${JSON.stringify(segments)}`).toBe('{}')
  expect(client.pendingRpcCount).toBe(0)
})

test('the types of a proxy follow from its store', () => {
  expectTypeOf<Notes['read']>().toEqualTypeOf<
    (id: number) => Promise<{ id: number; text: string } | undefined>
  >()
  expectTypeOf<Notes['wait']>().toEqualTypeOf<(milliseconds: number) => Promise<void>>()
  expectTypeOf<Notes['open']>().toEqualTypeOf<(userId?: string) => Promise<void>>()
  // A misspelled name must fail the type check, since the proxy would forward it at run time.
  expectTypeOf<Notes>().not.toHaveProperty('reed')
})
