// The real change stream on the local backend steers a scheduler whose clock the test moves.

import { setImmediate as nextTurn } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { json } from '#local-backend/answers.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { startDatabaseThread } from '#tests/support/database-thread.ts'
import { openMailApi } from '#tests/support/open-mail-api.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { LongPollService } from './long-poll.ts'
import { DEFAULT_INTERVALS, filterInboxKeysForTick, MailScheduler } from './mail-scheduler.ts'
import { LONG_POLL_CURSOR_SCOPE, type WakeVerdict } from './stream-cursor.ts'

const POLL = 'GET /api/vu-zodar/poll/mail'

type Timer = { callback: () => void; periodMs: number; dueAt: number }

/**
 * Time stands still except inside advance. The scheduler gets this clock but the stream runs on
 * real time, so the stream can turn healthy or fail between two stretches without a sweep coming
 * due.
 */
const createClock = () => {
  const running = new Set<Timer>()
  // Far more than five minutes past the initial lastStreamCoveredSweepAt of 0, so the very first
  // tick counts Gmail as due: beside an IMAP account it is pulled at 30 s, then at 330 s.
  let time = 1_000_000
  const now = () => time
  const timers = {
    setInterval(callback: () => void, periodMs: number) {
      const timer = { callback, periodMs, dueAt: time + periodMs }
      running.add(timer)
      return timer
    },
    clearInterval: (timer: Timer) => void running.delete(timer),
  }
  const advance = async (ms: number) => {
    const end = time + ms
    for (;;) {
      // The timers are read anew for each step, because a callback may clear or replace some. One
      // that is due exactly at the end still runs: 90 s with a 30 s timer gives 30, 60 and 90.
      const [next] = [...running].filter(({ dueAt }) => dueAt <= end).sort((a, b) => a.dueAt - b.dueAt)
      if (!next) break
      // The callback sees its own due time, so pulls are recorded at exact seconds. dueAt has to
      // move on too, or the loop would find the same timer for ever.
      time = next.dueAt
      next.dueAt += next.periodMs
      next.callback()
      await nextTurn()
    }
    time = end
  }
  return { now, timers, advance }
}

/** Each account is named after its provider. The stream is healthy when this returns. */
const openLiveMailbox = async (accountIds: readonly string[]) => {
  const { api, mail, backend } = await openMailApi({ messagesPerMailbox: 1 })
  const { store } = startDatabaseThread()
  await store.open('ada')
  const clock = createClock()
  const owner = {
    verdict: 'consumed' as WakeVerdict,
    isHealthy: false,
    pulls: [] as { accountId: string; at: number }[],
  }
  const localIds = new Set(accountIds.filter(id => id === 'imap'))
  let lastStreamCoveredSweepAt = 0

  const scheduler = new MailScheduler({
    ...clock,
    listAccountInboxKeys: () => {
      const sweep = filterInboxKeysForTick({
        keys: accountIds.map(accountId => ({ accountId, folderId: 'inbox' })),
        platformOf: accountId => accountId,
        longPollHealthy: owner.isHealthy,
        lastStreamCoveredSweepAt,
        relaxedMs: DEFAULT_INTERVALS.folderUpdate.longPollHealthy,
        now: clock.now(),
      })
      // Carried over to the next tick, which would otherwise compare with the old time and take
      // Gmail for overdue again.
      lastStreamCoveredSweepAt = sweep.lastStreamCoveredSweepAt
      return sweep.keys
    },
    localAccountIds: () => localIds,
    updateFolder: async accountId => owner.pulls.push({ accountId, at: clock.now() }),
    refreshAccountsFromServer: async () => {},
    reconcileSegments: async () => {},
    cleanup: async () => {},
  })
  // With no limit on unconsumed wakes, only a verdict can move the cursor, which the first test
  // relies on when it expects an unmoved one. The short waits are spent in real time.
  const stream: LongPollService = new LongPollService(
    {
      api,
      storage: store,
      onSignal: async () => owner.verdict,
      onPollResult: result => scheduler.reportNetworkSignal(result),
      onHealthEdge: isHealthy => {
        owner.isHealthy = isHealthy
        // An IMAP account keeps the sweep timer at its short period; the filter above then spares
        // Gmail and Outlook. A failed request leaves the stream backing off, so no catch-up
        // follows. Unconsumed wakes and a 404 do not, so the sweep starts at second 0.
        scheduler.setLongPollHealthy(isHealthy && localIds.size === 0, { catchUp: !stream.isBackingOff() })
      },
    },
    { minStartIntervalMs: 0, backoffCapMs: 10, blockMs: 1000, forceAdvanceAt: Number.POSITIVE_INFINITY },
  )
  afterUse(() => scheduler.stop())
  afterUse(() => stream.stop())
  scheduler.start()
  stream.setActive(true)
  stream.start()
  const untilHealthy = () => waitFor('a healthy stream', () => owner.isHealthy)
  const untilUnhealthy = () => waitFor('the stream to fail', () => !owner.isHealthy)
  await untilHealthy()

  /**
   * Returns, by account, the seconds at which it is pulled while the clock moves on. Earlier pulls count as second 0.
   */
  const pullsWithin = async (seconds: number) => {
    // Between two calls the clock does not move, so a pull made meanwhile bears exactly this time
    // and comes out as 0.
    const start = clock.now()
    await clock.advance(seconds * 1000)
    const pulls = owner.pulls.splice(0)
    const secondsOf = (id: string) =>
      pulls.filter(pull => pull.accountId === id).map(({ at }) => (at - start) / 1000)
    return Object.fromEntries(accountIds.map(id => [id, secondsOf(id)]))
  }
  const cursor = async () => (await store.getLongPollCursor(LONG_POLL_CURSOR_SCOPE))?.cursor
  return { mail, backend, owner, scheduler, untilHealthy, untilUnhealthy, pullsWithin, cursor }
}

const every30s = (count: number) => Array.from({ length: count }, (_, index) => 30 * (index + 1))

test('a stream that stops bringing mail starts the sweep at once; a healthy one relaxes it again', async () => {
  const { mail, owner, untilHealthy, untilUnhealthy, pullsWithin, cursor } = await openLiveMailbox(['gmail'])
  expect(await pullsWithin(600)).toEqual({ gmail: [300, 600] })

  owner.verdict = 'not_consumed'
  mail.of('gmail').deliver()
  // The unmoved cursor brings the same event again and again, until three unconsumed wakes in a
  // row end the health.
  await untilUnhealthy()
  expect(await pullsWithin(90)).toEqual({ gmail: [0, 30, 60, 90] })
  expect(await cursor()).not.toBe(`${mail.position}-0`)

  owner.verdict = 'consumed'
  await untilHealthy()
  await waitFor('the cursor to move', async () => (await cursor()) === `${mail.position}-0`)
  expect(await pullsWithin(600)).toEqual({ gmail: [300, 600] })
})

test.each([
  ['is switched off', { answer: json({}, 404) }, [0, 30, 60, 90]],
  // The sweep would only fail in the same way.
  ['loses its connection', { drop: 'before-effect' }, [30, 60, 90]],
] as const)('the sweep takes over from a stream that %s', async (_, fault, gmail) => {
  const { backend, untilUnhealthy, pullsWithin } = await openLiveMailbox(['gmail'])
  backend.faults.plan(POLL, fault)
  // The request after the dropped one hangs for good. Two answers in a row would make the stream
  // healthy again and relax the sweep.
  backend.faults.plan(POLL, { heldUntil: new Promise(() => {}) })
  await untilUnhealthy()
  expect(await pullsWithin(90)).toEqual({ gmail })
})

test('an IMAP inbox is polled as often as usual, whether the stream works or the backend fails', async () => {
  const { backend, scheduler, untilHealthy, pullsWithin } = await openLiveMailbox([
    'gmail',
    'outlook',
    'imap',
  ])
  // 360 s hold twelve ticks of 30 s. The IMAP inbox is in all of them, the others in the first and
  // in the one 300 s later.
  expect(await pullsWithin(360)).toEqual({ gmail: [30, 330], outlook: [30, 330], imap: every30s(12) })

  const recovery = Promise.withResolvers<void>()
  backend.faults.plan(POLL, { answer: json({}, 503) }, 3)
  // Three 503 answers make the backend count as degraded. The fourth request hangs, so no success
  // can end that state during the 180 s below.
  backend.faults.plan(POLL, { heldUntil: recovery.promise })
  await waitFor('the backend to count as degraded', () => scheduler.isServerDegraded())
  expect(await pullsWithin(180)).toEqual({
    gmail: [60, 120, 180],
    outlook: [60, 120, 180],
    imap: every30s(6),
  })

  recovery.resolve()
  await untilHealthy()
  expect(scheduler.isServerDegraded()).toBe(false)
  // Gmail and Outlook were last pulled at the very end of the stretch before, so their next pull
  // is due 300 s into this one.
  expect(await pullsWithin(300)).toEqual({ gmail: [300], outlook: [300], imap: every30s(10) })
})

test('a clock that is set back by an hour leaves no inbox out of the sweeps', () => {
  const keys = ['gmail', 'imap'].map(accountId => ({ accountId, folderId: 'inbox' }))
  const now = 3_600_000
  const sweep = { keys, platformOf: (id: string) => id, longPollHealthy: true, relaxedMs: 300_000, now }
  // The last sweep seems to lie an hour ahead. Waiting until 300 s had passed since then would
  // leave Gmail out for 65 minutes.
  expect(filterInboxKeysForTick({ ...sweep, lastStreamCoveredSweepAt: now + 3_600_000 }).keys).toEqual(keys)
})
