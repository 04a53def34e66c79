/*
 * Checks how MailConnectionPool shares a few mailbox connections among many operations: who goes
 * first, how many connections are opened, and when one is given up. The clients are fakes that can
 * only be closed or asked for a sign of life, and a login takes a fixed time on a fake clock.
 * Tests start operations by name, let them hold their connections, and finish them one by one,
 * reading after each step which ones are running. Starting and finishing also advance the clock,
 * so these amounts count towards the time limits under test.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { MailPriority } from '../native-imap.ts'
import { NativeMailError } from '../native-mail-error.ts'
import { MailConnectionPool } from './connection-pool.ts'

const LOGIN_MS = 100

/**
 * A plain object is enough, because the pool in these tests uses only the state, the keep-alive
 * command and the closing of a client.
 */
const createClient = () => ({
  usable: true,
  noop: vi.fn(async () => undefined),
  close() {
    this.usable = false
  },
})

const openPool = (capacity?: number) => {
  const clients: ReturnType<typeof createClient>[] = []
  const connect = vi.fn(async () => {
    await new Promise(done => setTimeout(done, LOGIN_MS))
    const client = createClient()
    // Added only after the login, so the list holds successful connections in the order in which
    // they were opened.
    clients.push(client)
    return client
  })
  const pool = new MailConnectionPool(connect, capacity)
  onTestFinished(() => pool.close())
  const running = new Map<string, () => void>()
  const failures = new Map<string, unknown>()

  /** Each operation keeps its connection until the test finishes it by name. */
  const start = async (priority: MailPriority, names: readonly string[], signal?: AbortSignal) => {
    for (const name of names) {
      // The name is entered when the pool calls the operation, so being in this map means having a
      // connection and not merely waiting for one.
      const hold = () => new Promise<void>(finish => running.set(name, finish))
      // Failures are collected instead of thrown, because start does not wait for its operations
      // to end.
      pool.run(priority, hold, signal).catch((error: unknown) => failures.set(name, error))
    }
    // Half a second is enough for several logins in a row, so whatever is still not running
    // afterwards is being held back by the pool.
    await vi.advanceTimersByTimeAsync(5 * LOGIN_MS)
  }
  const finish = async (name: string) => {
    running.get(name)?.()
    running.delete(name)
    await vi.advanceTimersByTimeAsync(5 * LOGIN_MS)
    // What is left includes operations that took over the connection that has just become free.
    return [...running.keys()]
  }
  return { pool, connect, clients, start, finish, failures, running: () => [...running.keys()] }
}

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('opens one connection at a time, never more than four, and reuses each', async () => {
  const { pool, connect } = openPool()
  const work = () => new Promise(done => setTimeout(done, 1000))
  const all = Promise.all(Array.from({ length: 20 }, () => pool.run('foreground', work)))
  // One millisecond before the first login ends, the other 19 operations have not caused a second
  // one.
  await vi.advanceTimersByTimeAsync(LOGIN_MS - 1)
  expect(connect).toHaveBeenCalledOnce()
  // Four connections need five rounds of one second for 20 operations, plus at most 400 ms for the
  // logins, which fits into this time.
  await vi.advanceTimersByTimeAsync(6000)
  await all
  // The numbers add up to the 20 operations: 4 ran on a new connection and 16 on one that had been
  // used before.
  expect(pool.stats()).toEqual({ live: 4, connecting: 0, queued: 0, created: 4, reused: 16, capacity: 4 })
})

test('operations the user waits for go before background work that has waited longer', async () => {
  const { start, finish, running } = openPool(2)
  await start('foreground', ['first', 'second'])
  await start('background', ['sync'])
  await start('foreground', ['read'])
  expect(running()).toEqual(['first', 'second'])
  // "read" overtakes "sync", which was queued before it.
  expect(await finish('first')).toEqual(['second', 'read'])
  expect(await finish('second')).toEqual(['read', 'sync'])
})

test('background work and prefetch use at most half of the connections, and prefetch only one', async () => {
  const { start, finish, running } = openPool()
  await start('prefetch', ['body 1', 'body 2'])
  await start('background', ['sync 1', 'sync 2'])
  await start('foreground', ['read'])
  // Half of four connections is two, which "body 1" and "sync 1" occupy. The third goes to "read",
  // for which this limit does not count.
  expect(running()).toEqual(['body 1', 'sync 1', 'read'])
  // A connection is free now, but the remaining work may not use it, since the half is still
  // taken.
  expect(await finish('read')).toEqual(['body 1', 'sync 1'])
  // Now both limits allow "body 2", and it was queued before "sync 2".
  expect(await finish('body 1')).toEqual(['sync 1', 'body 2'])
  expect(await finish('sync 1')).toEqual(['body 2', 'sync 2'])
})

// The last column is the pause before the next attempt, which is longer if the server complained
// about too many connections. The third case rejects with a plain string, for which a general
// message is used.
test.each([
  [new NativeMailError('needs_reauth', 'Refused'), 'Refused', 5000],
  [new NativeMailError('provider_throttled', 'Too many'), 'Too many', 60_000],
  ['no error', 'Mailbox connection failed', 5000],
])(
  'a failed connection attempt makes all waiting operations fail, and delays the next one: %s',
  async (failure, message, delayMs) => {
    const { pool, connect, start, running } = openPool()
    const borrow = () => pool.run('foreground', async () => undefined)
    connect.mockRejectedValueOnce(failure)
    // Both operations fail through the same single attempt; the second does not start a login of
    // its own.
    await Promise.all([borrow(), borrow()].map(waiting => expect(waiting).rejects.toThrow(message)))
    await vi.advanceTimersByTimeAsync(delayMs - 1)
    // During the pause a request fails at once and does not reach the server, as the unchanged
    // number of attempts shows.
    await expect(borrow()).rejects.toMatchObject({ code: 'mailbox_busy' })
    expect(connect).toHaveBeenCalledOnce()
    await vi.advanceTimersByTimeAsync(1)
    await start('foreground', ['later'])
    expect(running()).toEqual(['later'])
  },
)

test('if only an additional connection is refused, operations wait for the working one', async () => {
  const { connect, start, finish } = openPool()
  await start('foreground', ['first'])
  // Affects only the second login, as the first connection is already open and in use.
  connect.mockRejectedValueOnce(new NativeMailError('provider_throttled', 'Too many'))
  await start('foreground', ['second'])
  await start('foreground', ['third'])
  expect(await finish('first')).toEqual(['second'])
  expect(await finish('second')).toEqual(['third'])
  // One attempt succeeded and one was refused. "third" did not cause another, because it came
  // during the pause.
  expect(connect).toHaveBeenCalledTimes(2)
})

test('an idle connection is kept alive for three minutes; a broken or older one is replaced', async () => {
  const { pool, clients } = openPool()
  const borrow = async () => {
    // The hook throws on purpose: the operation has to complete all the same.
    const onAcquired = vi.fn(() => {
      throw new Error('The hook fails')
    })
    const done = pool.run('foreground', async () => undefined, undefined, onAcquired)
    await vi.advanceTimersByTimeAsync(LOGIN_MS)
    await done
    return onAcquired.mock.lastCall
  }
  const [loggedIn, reused] = [[{ waitMs: LOGIN_MS, fresh: true }], [{ waitMs: 0, fresh: false }]]
  expect(await borrow()).toEqual(loggedIn)
  // Just under three minutes, so the connection is still kept, and using it now starts its idle
  // time again.
  await vi.advanceTimersByTimeAsync(179_000)
  expect(clients[0]?.noop).toHaveBeenCalledTimes(5)
  expect(await borrow()).toEqual(reused)
  // Clearly more than three minutes without use, after which the pool itself has closed the
  // connection.
  await vi.advanceTimersByTimeAsync(211_000)
  expect(clients[0]?.usable).toBe(false)
  expect(await borrow()).toEqual(loggedIn)
  // A connection that is closed from outside must not be lent out again, even though it was used
  // just before.
  clients[1]?.close()
  expect(await borrow()).toEqual(loggedIn)
})

test.each([4, 1])(
  'a connection without a sign of life gives way to another, in a pool of %i',
  async capacity => {
    const { clients, start, finish, running } = openPool(capacity)
    await start('foreground', ['first'])
    await finish('first')
    // The keep-alive command never gets an answer, as on a connection that has died without being
    // closed.
    clients[0]?.noop.mockReturnValue(new Promise(() => undefined))
    await vi.advanceTimersByTimeAsync(33_000)
    await start('foreground', ['next'])
    // Even a pool of one opens a second client, so the silent connection must not keep its place.
    expect([running(), clients.length]).toEqual([['next'], 2])
  },
)

// In the first case the silence has already lasted long enough, so the failed login is reported at
// once. In the second the keep-alive command has only just been sent, and the operation still
// waits for an answer to it.
test.each([
  { atMs: 33_000, toldAfterMs: 0 },
  { atMs: 30_000, toldAfterMs: 2000 },
])(
  'the reason why no other connection can be opened is reported once the last one has been silent for 2 s: %j',
  async ({ atMs, toldAfterMs }) => {
    const { connect, clients, start, finish, failures } = openPool()
    await start('foreground', ['first'])
    await finish('first')
    clients[0]?.noop.mockReturnValue(new Promise(() => undefined))
    await vi.advanceTimersByTimeAsync(atMs)
    connect.mockRejectedValueOnce(new Error('No network'))
    await start('foreground', ['next'])
    await vi.advanceTimersByTimeAsync(toldAfterMs)
    expect(failures.get('next')).toMatchObject({ message: 'No network' })
  },
)

test('after the network returns, only the connection the user needs is kept, and new ones are opened at once', async () => {
  const { pool, connect, clients, start, finish, running } = openPool()
  await start('foreground', ['short', 'long'])
  await start('background', ['sync'])
  await finish('short')
  pool.dropFree()
  // The idle connection and the one with background work are closed, while the one running "long"
  // stays open.
  expect(clients.map(({ usable }) => usable)).toEqual([false, true, false])
  await finish('sync')

  // A failed login normally delays the next one by seconds, and "next" can only wait for the
  // connection that "long" is using.
  connect.mockRejectedValueOnce(new Error('No network'))
  await start('foreground', ['next'])
  expect(running()).toEqual(['long'])
  pool.dropFree()
  // One login time is enough, which shows that dropFree has also ended the pause.
  await vi.advanceTimersByTimeAsync(LOGIN_MS)
  expect(running()).toEqual(['long', 'next'])
})

test('after the network returns, no request waits for a login that was lost with it', async () => {
  const { pool, connect, start, running } = openPool()
  const lost = Promise.withResolvers<never>()
  // This login stays open without a result, as if the network had gone away in the middle of it.
  connect.mockReturnValueOnce(lost.promise)
  await start('foreground', ['read'])
  expect(running()).toEqual([])
  pool.dropFree()
  await vi.advanceTimersByTimeAsync(LOGIN_MS)
  expect(running()).toEqual(['read'])

  // The lost login fails long after it was replaced. That must neither start a pause nor make the
  // following operation fail.
  lost.reject(new Error('No network'))
  await start('foreground', ['next'])
  expect(running()).toEqual(['read', 'next'])
})

test('a wait ends when it is cancelled, lasts 10 s, or finds 64 before it, and the operation never runs', async () => {
  const { pool, clients, start, finish, failures } = openPool(1)
  const cancellation = new AbortController()
  await start('foreground', ['long'])
  await start('foreground', ['cancelled'], cancellation.signal)
  // Together with "cancelled" this fills the queue with 64 operations, so "one too many" finds no
  // room.
  const waiting = Array.from({ length: 63 }, (_, index) => `waiting ${index}`)
  await start('foreground', [...waiting, 'one too many'])
  cancellation.abort()
  await start('foreground', ['cancelled before'], cancellation.signal)
  expect(Object.fromEntries(failures)).toMatchObject({
    'one too many': { code: 'mailbox_busy' },
    cancelled: { code: 'cancelled' },
    'cancelled before': { code: 'cancelled' },
  })
  // The cancelled operation has left the queue; its place is not kept.
  expect(pool.stats().queued).toBe(63)
  // The two calls of start have already used one second since these operations were queued, so
  // this completes the 10 seconds.
  await vi.advanceTimersByTimeAsync(9000)
  expect(failures.get('waiting 62')).toMatchObject({ code: 'mailbox_busy' })

  await vi.advanceTimersByTimeAsync(60_000)
  // A connection in use gets no keep-alive command, however long the operation takes.
  expect(clients[0]?.noop).not.toHaveBeenCalled()
  // The connection is free again, but no operation that has already failed is started on it.
  expect(await finish('long')).toEqual([])
})

test('closing makes waiting operations fail, and ends every connection, even one that is still logging in', async () => {
  const { pool, clients, start } = openPool()
  const borrow = () => expect(pool.run('foreground', async () => undefined)).rejects
  await start('foreground', ['running'])
  // This request causes a second login, which is still under way when the pool closes.
  const waiting = borrow().toMatchObject({ code: 'closed' })
  pool.close()
  await waiting
  await borrow().toMatchObject({ code: 'closed' })
  await vi.advanceTimersByTimeAsync(LOGIN_MS)
  // The second client appears only after closing, and has to be closed as soon as its login is
  // done.
  expect(clients.map(({ usable }) => usable)).toEqual([false, false])
  // A timer left behind would keep acting on a pool that is no longer used.
  expect(vi.getTimerCount()).toBe(0)
})
