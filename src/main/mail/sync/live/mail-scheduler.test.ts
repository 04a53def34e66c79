/*
 * Checks when the scheduler pulls folders and runs its other tasks, with fake timers and
 * collaborators that write down their names. startScheduler returns a scheduler that has already
 * started; a test changes its state and then reads with callsWithin what began during a stretch of
 * time, in order. Each reading empties the list, so stretches do not overlap. hold and outcomes
 * make a named call hang or fail, which shows what waits for it and what goes on.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { toLogLine } from '#shared/log-line.ts'
import type { LogWriter } from '#shared/types/log.ts'
import { MailScheduler, type SchedulerCollaborators } from './mail-scheduler.ts'
import type { PressureSignal } from './server-pressure.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

const startScheduler = (more: Partial<SchedulerCollaborators> = {}) => {
  const calls: string[] = []
  const logLines: string[] = []
  /** What calls that do not end at once wait for, by the name of the call. */
  const outcomes = new Map<string, () => Promise<void>>()
  // The name is noted before the outcome is awaited, so the list shows calls that began, also
  // those that hang or fail.
  const call = async (name: string) => {
    calls.push(name)
    await outcomes.get(name)?.()
  }
  const note: LogWriter = (...words) => void logLines.push(toLogLine(...words))
  const scheduler = new MailScheduler({
    // Account a has two inboxes, but SWEEP holds one entry for each account: the second inbox is
    // never pulled by a sweep.
    listAccountInboxKeys: () => [
      { accountId: 'a', folderId: 'inbox' },
      { accountId: 'a', folderId: 'second inbox' },
      { accountId: 'b', folderId: 'inbox' },
    ],
    // The options become part of the name: " forced" for a forced update, " awaited" for one that
    // does not run in the background. The expected lists thereby tell a refresh of the shown
    // folder from a sweep.
    updateFolder: (accountId, folderId, { force, background }) =>
      call(`${accountId}/${folderId}${force ? ' forced' : ''}${background ? '' : ' awaited'}`),
    refreshAccountsFromServer: () => call('accounts'),
    reconcileSegments: () => call('reconcile'),
    cleanup: () => call('cleanup'),
    logger: { debug: note, info: note, warn: note, error: note },
    ...more,
  })
  scheduler.start()
  const callsWithin = async (seconds: number) => {
    await vi.advanceTimersByTimeAsync(seconds * 1000)
    return calls.splice(0)
  }
  /** Lets a call hang until the returned function is called. */
  const hold = (name: string) => {
    const { promise, resolve } = Promise.withResolvers<void>()
    // Replaces the outcome for calls that begin from now on. After the release, later calls of
    // that name end at once.
    outcomes.set(name, () => promise)
    return resolve
  }
  return { scheduler, callsWithin, hold, outcomes, logLines }
}

const SWEEP = ['a/inbox', 'b/inbox']

test('every task keeps its interval, also one that fails', async () => {
  const { scheduler, callsWithin, outcomes } = startScheduler()
  for (const name of ['a/inbox', 'reconcile']) outcomes.set(name, () => Promise.reject(new Error('broken')))
  const extra = {
    id: 'extra',
    intervals: { active: 60_000 },
    run: vi.fn().mockRejectedValue(new Error('broken')),
  }
  scheduler.registerTask(extra)
  expect(() => scheduler.registerTask(extra)).toThrow('MailScheduler: task extra already registered')
  const counts = Map.groupBy(await callsWithin(600), name => name)
    .entries()
    .map(([name, all]) => [name, all.length])
  // 600 s hold 20 sweeps of 30 s, and the failing calls are as frequent as the others. The cleanup
  // is missing because its interval is longer than this stretch.
  expect(Object.fromEntries(counts)).toEqual({ 'a/inbox': 20, 'b/inbox': 20, reconcile: 2, accounts: 1 })
  expect(extra.run).toHaveBeenCalledTimes(10)
})

test('a folder switch refreshes that folder first and postpones the sweep; the same folder again does not', async () => {
  const { scheduler, callsWithin, hold } = startScheduler()
  await callsWithin(20)
  const finishRefresh = hold('a/inbox forced awaited')
  scheduler.setActiveFolder('a', 'inbox')
  // The switch starts a sweep at once. Calls for one account wait for each other, so a/inbox stays
  // behind the held refresh while b/inbox goes ahead.
  expect(await callsWithin(0)).toEqual(['a/inbox forced awaited', 'b/inbox'])
  finishRefresh()
  // The old timer would have fired 10 s after the switch. Nothing but the waiting a/inbox runs
  // here, so the switch began a new period of 30 s.
  expect(await callsWithin(29)).toEqual(['a/inbox'])
  scheduler.setActiveFolder('a', 'inbox')
  scheduler.setActiveFolder('a', '')
  // The repeated choice refreshes the folder but leaves the timer alone, so the sweep still comes
  // 30 s after the first switch. The regular refresh of the shown folder goes before a/inbox,
  // again without holding up b.
  expect(await callsWithin(1)).toEqual(['a/inbox forced awaited', 'a/inbox forced', 'b/inbox', 'a/inbox'])
  expect(scheduler.getActiveFolder()).toEqual({ accountId: 'a', folderId: 'inbox' })
})

test.each<[string, Partial<SchedulerCollaborators>, boolean, string[]]>([
  ['left to the stream', { isAccountHeldThisTick: id => id === 'a' }, false, SWEEP],
  ['on a degraded backend', { localAccountIds: () => new Set(['b']) }, true, ['b/inbox']],
  [
    'local, beside a degraded backend',
    { localAccountIds: () => new Set(['a']) },
    true,
    ['a/sent forced', 'a/inbox'],
  ],
])('the sweep while the shown account is %s', async (_, more, isDegraded, expected) => {
  const { scheduler, callsWithin } = startScheduler(more)
  scheduler.setServerDegraded(isDegraded)
  scheduler.setActiveFolder('a', 'sent')
  // A switch refreshes the chosen folder even on a degraded backend; only the sweep that goes with
  // it is left out.
  expect(await callsWithin(0)).toEqual(['a/sent forced awaited', ...(isDegraded ? [] : SWEEP)])
  expect(await callsWithin(30)).toEqual(expected)
})

test('a degraded backend is swept again after its back-off, also when the clock was set back', async () => {
  const { scheduler, callsWithin } = startScheduler({ localAccountIds: () => new Set(['b']) })
  scheduler.setServerDegraded(true)
  expect(await callsWithin(30)).toEqual(['b/inbox'])
  // The time since the last sweep is now negative. Waiting for the clock to catch up would keep
  // account a out for another hour.
  vi.setSystemTime(Date.now() - 3_600_000)
  expect(await callsWithin(30)).toEqual(SWEEP)
})

test('once the network is back, also what only the backend reaches is asked at once, beside a local account', async () => {
  const { scheduler, callsWithin } = startScheduler({ localAccountIds: () => new Set(['b']) })
  scheduler.setServerDegraded(true)
  scheduler.catchUpAfterOutage()
  expect(await callsWithin(0)).toEqual(['a/inbox awaited', 'b/inbox awaited'])
})

test('a shown folder that the change stream covers is asked for again only every three minutes', async () => {
  const { scheduler, callsWithin } = startScheduler({ isAccountHeldThisTick: id => id === 'a' })
  scheduler.setActiveFolder('a', 'sent')
  await callsWithin(0)
  const refreshes = (await callsWithin(600)).filter(name => name.startsWith('a/sent'))
  // The refresh of the switch itself was read before. In the 600 s after it there is room for
  // three, at 180, 360 and 540 s.
  expect(refreshes).toEqual(['a/sent forced', 'a/sent forced', 'a/sent forced'])
})

test('a hanging account does not delay the others, and a catch-up asked for meanwhile runs once', async () => {
  const { scheduler, callsWithin, hold, logLines } = startScheduler()
  const finish = hold('a/inbox')
  // The first tick gives up waiting at its deadline, which the log line below shows, so the second
  // one can start although a/inbox still hangs.
  expect(await callsWithin(60)).toEqual([...SWEEP, ...SWEEP])
  expect(logLines.filter(line => line.includes('tick deadline reached accounts:2'))).toHaveLength(1)
  // The stream is lost twice, and each loss asks for a catch-up. Both fall into the running tick,
  // so a single sweep follows once it ends.
  for (const isHealthy of [true, false, true, false]) scheduler.setLongPollHealthy(isHealthy)
  expect(await callsWithin(1)).toEqual([])
  finish()
  expect(await callsWithin(1)).toEqual(SWEEP)
})

test('after a stop no timer is left and no call begins, not even one that was waiting', async () => {
  const { scheduler, callsWithin, hold } = startScheduler()
  scheduler.setActiveFolder('a', 'inbox')
  // Holds the regular refresh of the shown folder at 30 s, so that the a/inbox of the same sweep
  // is still waiting when the scheduler stops.
  const finish = hold('a/inbox forced')
  await callsWithin(30)
  for (const isHealthy of [true, false]) scheduler.setLongPollHealthy(isHealthy)
  scheduler.stop()
  // A change of the backend's state normally sets the timers anew; after a stop it must not.
  scheduler.setServerDegraded(true)
  scheduler.setServerDegraded(false)
  expect(vi.getTimerCount()).toBe(0)
  finish()
  scheduler.fireTaskNow('cache-cleanup')
  scheduler.setActiveFolder('b', 'inbox')
  expect(await callsWithin(600)).toEqual([])
})

test('losing the focus slows the sweep with the next cadence call; a pause stops everything until it ends', async () => {
  const { scheduler, callsWithin } = startScheduler()
  scheduler.setMode('background')
  // The running timer keeps the period it was started with. The next cadence call sets the slower
  // one, hence one sweep in the following 60 s instead of two.
  expect(await callsWithin(30)).toEqual(SWEEP)
  scheduler.setLongPollHealthy(false)
  expect(await callsWithin(60)).toEqual(SWEEP)
  scheduler.setMode('paused')
  scheduler.fireTaskNow('cache-cleanup')
  expect([scheduler.getMode(), await callsWithin(3600)]).toEqual(['paused', []])
  scheduler.setMode('active')
  scheduler.fireTaskNow('cache-cleanup')
  // The end of the pause sweeps at once and asks for the accounts. The cleanup fired during the
  // pause is not made up for: the one here was fired after it.
  expect(await callsWithin(30)).toEqual([...SWEEP, 'accounts', 'cleanup', ...SWEEP])
})

const down = { kind: 'http5xx', status: 503 } as const
const ok = { kind: 'ok' } as const

/** A number stands for a pause in seconds. */
test.each<[string, (PressureSignal | number)[], boolean]>([
  ['three failures of any kind', [down, { kind: 'timeout' }, 60, { kind: 'network' }], true],
  ['failures more than a minute apart', [down, down, 61, down, down], false],
  ['a success between failures', [down, down, ok, down], false],
  ['refusals between failures', [down, down, { kind: 'http4xx' }, { kind: 'read_failed' }, down], true],
  ['a failure of the provider', [down, down, { ...down, providerAttributed: true }], false],
  ['a failure without a session', [down, down, { ...down, authenticated: false }], false],
  ['a failure of an opened stream', [down, down, { ...down, responseComplete: false }], false],
  ['two successes', [down, down, down, ok, ok, down], false],
  [
    'successes that are not in a row',
    [down, down, down, ok, { kind: 'read_failed' }, ok, { kind: 'http4xx' }, ok],
    true,
  ],
])('whether the backend is degraded after %s', (_, steps, isDegraded) => {
  const { scheduler } = startScheduler()
  for (const step of steps) {
    if (typeof step === 'number') vi.advanceTimersByTime(step * 1000)
    else scheduler.reportNetworkSignal(step)
  }
  // Degraded means three failures within a minute: exactly 60 s apart still counts, 61 s does not.
  // Refusals neither count as failures nor clear them, but they do break a row of successes, and
  // two of those in a row are needed to recover.
  expect(scheduler.isServerDegraded()).toBe(isDegraded)
})

test('the back-off doubles up to ten minutes, with jitter, and begins anew after a recovery', () => {
  vi.spyOn(Math, 'random').mockReturnValue(0)
  const periods: number[] = []
  // These timers never fire; they only note the periods in seconds that the scheduler asks for.
  // Time passes through the fake clock in periodsAfter.
  const { scheduler } = startScheduler({
    timers: { setInterval: (_, periodMs) => periods.push(periodMs / 1000), clearInterval() {} },
  })
  const periodsAfter = (signal: PressureSignal, count: number) => {
    periods.length = 0
    for (let sent = 0; sent < count; sent++) {
      scheduler.reportNetworkSignal(signal)
      vi.advanceTimersByTime(30_000)
    }
    return periods
  }
  // At 0 the jitter takes a fifth off: steps of 60, 120, 240, 480 and 600 s become 48, 96, 192,
  // 384 and 480.
  expect(periodsAfter(down, 100)).toEqual([48, 96, 192, 192, 384, 384, 384, 480, 480, 480])
  expect(periodsAfter(ok, 2)).toEqual([180, 30, 300])
  // Again 48 and not 480: the two successes before have set the back-off to its first step.
  expect(periodsAfter(down, 3)).toEqual([48])
})
