/*
 * Runs the scheduler on a clock that the tests move by hand, against a service that records its
 * calls instead of fetching. Connection checks, window fetches and prunes land in one list, so its
 * order shows what the scheduler did and when. Tests change `state` to make checks or fetches
 * fail, hang or succeed, then advance the clock and compare the calls of that period.
 */
import { expect, test } from 'vitest'
import { manualClock } from '#tests/support/manual-clock.ts'
import { computeBandSegments, computeKeptSegment } from './prefetch-bands.ts'
import { CalendarSyncScheduler } from './scheduler.ts'

const MINUTE_MS = 60_000
const HOUR_MS = 60 * MINUTE_MS
const START = Date.parse('2026-05-06T12:00:00Z')
const { L0, L1, L2, L3 } = computeBandSegments(new Date(START))
/**
 * Seven windows in the order of the bands, which is also the order in which the scheduler queues
 * and takes them.
 */
const FIRST_PASS = [...L0, ...L1, ...L2, ...L3].map(({ start }) => start)
const [THIS_WEEK = ''] = FIRST_PASS

const createScheduler = () => {
  const clock = manualClock(START)
  const calls: string[] = []
  const state = {
    calls,
    isConnected: async () => true,
    /** Ends the fetch of the window that begins at this time. */
    answer: async (_start: string): Promise<void> => {},
    mostAtOnce: 0,
    setBackMs: 0,
  }
  let atOnce = 0
  // Only the reading of the time is shifted. Timers still follow the manual clock, as when a
  // system clock is corrected while the program runs.
  const scheduler = new CalendarSyncScheduler({
    clock: { ...clock, now: () => clock.now() - state.setBackMs },
    service: {
      isCalendarConnected() {
        calls.push('probe')
        return state.isConnected()
      },
      async refreshWindowBackground({ start }) {
        calls.push(start)
        state.mostAtOnce = Math.max(state.mostAtOnce, ++atOnce)
        // `finally` lowers the count after a rejected fetch too, otherwise failures would look
        // like parallel fetches.
        await state.answer(start).finally(() => atOnce--)
      },
      async pruneCacheOutside(start) {
        calls.push(`prune ${start}`)
      },
    },
  })
  /** Returns what was requested during this time. */
  const after = async (ms: number) => {
    // Emptying the list makes each comparison cover just the time since the previous one.
    await clock.advance(ms)
    return calls.splice(0)
  }
  return { scheduler, state, after, clock }
}

const abort = () => Promise.reject(new DOMException('', 'AbortError'))

test('the first pass starts with this week, one window at a time, and each band is repeated in its own interval', async () => {
  const { scheduler, state, after } = createScheduler()
  // Before the start there is no run, so this must do nothing. The second start below must not
  // begin another pass either.
  scheduler.notifyConnectionChanged()
  scheduler.start()
  scheduler.start()
  expect(await after(0)).toEqual([
    'probe',
    ...FIRST_PASS,
    `prune ${computeKeptSegment(new Date(START)).start}`,
  ])
  expect(state.mostAtOnce).toBe(1)

  expect(await after(29 * MINUTE_MS)).toEqual([])
  expect(await after(MINUTE_MS)).toEqual(['probe', THIS_WEEK])
  const day = await after(24 * HOUR_MS)
  const count = (start: string | undefined) => day.filter(call => call === start).length
  // 24 hours hold 48 half hours, 24 hours, 8 times three hours and one day. The day ends within
  // the same week, so the windows keep their start times.
  expect([L0, L1, L2, L3].map(([segment]) => count(segment?.start))).toEqual([48, 24, 8, 1])

  scheduler.notifyConnectionChanged()
  // There is no prune here: a changed connection makes the check and the bands due, but leaves the
  // time of the last prune alone.
  expect(await after(0)).toEqual(['probe', ...FIRST_PASS])

  scheduler.stop()
  scheduler.stop()
  expect(await after(HOUR_MS)).toEqual([])
})

test('a window that the user has interrupted is repeated without counting as failed, and a failing one after longer waits', async () => {
  const { scheduler, state, after } = createScheduler()
  let interruptions = 2
  state.answer = start => (start === THIS_WEEK && interruptions-- > 0 ? abort() : Promise.resolve())
  scheduler.start()
  const pass = await after(0)
  // Two aborted fetches and the one that succeeds. An aborted window goes back to the end of the
  // waiting work, so it is repeated within the same pass.
  expect(pass.filter(call => call === THIS_WEEK)).toHaveLength(3)
  expect(await after(5 * MINUTE_MS)).toEqual([])

  state.answer = () => Promise.reject(new Error('no server'))
  const triedAt: number[] = []
  for (let minute = 6; minute <= 100; minute++)
    if ((await after(MINUTE_MS)).includes(THIS_WEEK)) triedAt.push(minute)
  // The waits after each failure are 2, 4, 8 and 16 minutes. The fifth would be 32, but is capped
  // at the band's interval of 30, which leads from 60 to 90.
  expect(triedAt).toEqual([30, 32, 36, 44, 60, 90])
})

test('without a calendar it only checks whether there is one now, and a failure does not end that', async () => {
  const { scheduler, state, after } = createScheduler()
  state.isConnected = () => Promise.reject(new Error('offline'))
  scheduler.start()
  // A failed check clears the time of the last one, so the next tick tries again at once. An
  // answer of false keeps that time, and the longer interval applies.
  expect(await after(2 * MINUTE_MS)).toEqual(['probe', 'probe', 'probe'])
  state.isConnected = async () => false
  expect(await after(6 * MINUTE_MS)).toEqual(['probe', 'probe'])

  // Held open so that the second notification arrives during the check. It starts no parallel one,
  // but clears the noted time, so the next tick checks again.
  const probe = Promise.withResolvers<boolean>()
  state.isConnected = () => probe.promise
  scheduler.notifyConnectionChanged()
  // The check that is running may have started too early to find the new account.
  scheduler.notifyConnectionChanged()
  probe.resolve(false)
  expect(await after(0)).toEqual(['probe'])
  state.isConnected = async () => true
  // One check, seven windows and the first prune of this run.
  expect(await after(MINUTE_MS)).toHaveLength(9)
})

test('work for one user never goes on for the next', async () => {
  const { scheduler, state, after } = createScheduler()
  const fetched = Promise.withResolvers<void>()
  state.answer = () => fetched.promise
  scheduler.start()
  expect(await after(0)).toEqual(['probe', THIS_WEEK])
  scheduler.stop()
  state.answer = async () => {}
  state.isConnected = async () => false
  scheduler.start()
  // The old fetch ends while the new run is active. Its loop must see that its run is over and
  // leave the remaining windows alone.
  fetched.resolve()
  expect(await after(MINUTE_MS)).toEqual(['probe'])
})

test('a clock that was hours ahead at the start delays nothing once it is right', async () => {
  const { scheduler, state, after } = createScheduler()
  scheduler.start()
  await after(0)
  state.setBackMs = 8 * HOUR_MS
  // Without the reset, this week would be due again only after eight and a half hours. The last
  // prune still lies in the future, so none is queued.
  expect(await after(MINUTE_MS)).toEqual(['probe', ...FIRST_PASS])
  expect(await after(29 * MINUTE_MS)).toEqual([])
})
