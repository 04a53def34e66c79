/*
 * Runs the poller against a scripted server on a manual clock, so that minutes of polling take no
 * real time. `poll` builds both, starts attempt 7 and records when reads happen and which
 * callbacks fire. The table lets whole polls run to their end. The two tests after it hold a read
 * open with an unresolved promise, to see what a poke or a stop does meanwhile.
 */
import { expect, test } from 'vitest'
import { manualClock } from '#tests/support/manual-clock.ts'
import { type BindStatus, OauthBindRefusedError, OauthBindUnsupportedError } from './bind-errors.ts'
import { OauthBindStatusPoller } from './bind-status-poller.ts'

type Reading = BindStatus | Error | Promise<BindStatus>

/**
 * Well above zero on purpose: a new run has `lastReadAt` 0, so a poke right after the start passes
 * the 2 s floor only because 1_000_000 - 0 exceeds 2_000.
 */
const START = 1_000_000
const refused = (httpStatus: number) =>
  new OauthBindRefusedError({ action: 'read', httpStatus, errorCode: 'no' })

/** Polls a server that returns these readings, and "pending" after them. Times are in seconds from the start. */
const poll = (lifeSeconds: number, ...readings: Reading[]) => {
  const clock = manualClock(START)
  const readAt: number[] = []
  const told: unknown[] = []
  const poller = new OauthBindStatusPoller({
    clock,
    async fetchStatus() {
      readAt.push((clock.now() - START) / 1000)
      const reading = readings.shift() ?? { stage: 'pending' }
      if (reading instanceof Error) throw reading
      return reading
    },
    onAuthorized: (...details) => told.push(['authorized', ...details]),
    onDeclined: (...details) => told.push(['declined', ...details]),
    onStopped: (...details) => told.push(['stopped', ...details]),
  })
  const isRunning = poller.start('flow', 7, START + lifeSeconds * 1000)
  return { clock, poller, readAt, told, isRunning }
}

// A row holds the seconds until expiry, the readings, the expected read times and the expected
// callback. The last useful read is 5 s before expiry. With 18 s that is 13: reads at 5 and 10 are
// regular, 15 would be too late, so one at 13 replaces it. With 15.5 s it is 10.5, less than 1 s
// after the read at 10, and is left out. After the 429 the floor is 30 s, which outweighs the 2 s
// that the server asks for later.
test.for<[string, number, Reading[], number[], unknown[]]>([
  ['makes a last read before the claim expires', 18, [], [5, 10, 13], []],
  ['spares a last read right after a regular one', 15.5, [], [5, 10], []],
  ['reads nothing for a claim that is too short', 4, [], [], []],
  ['outlasts failures of network and server', 20, [new Error('offline'), refused(503)], [5, 10, 15], []],
  ['outlasts readings without a claim', 20, [{ stage: 'expired' }, { stage: 'authorized' }], [5, 10, 15], []],
  [
    'slows down for good after a 429',
    75,
    [refused(429), { stage: 'pending', intervalMs: 2_000 }],
    [5, 35, 65, 70],
    [],
  ],
  ['is no faster than every 2 s', 14, [{ stage: 'pending', intervalMs: 1_000 }], [5, 7, 9], []],
  ['is no slower than every 30 s', 70, [{ stage: 'pending', intervalMs: 600_000 }], [5, 35, 65], []],
  ['ends at a 403', 60, [refused(403)], [5], [['stopped', 7, 'rejected']]],
  [
    'ends at an older server',
    60,
    [new OauthBindUnsupportedError('read')],
    [5],
    [['stopped', 7, 'unsupported']],
  ],
  [
    'ends at a claim',
    60,
    [{ stage: 'authorized', bindCode: 'c', provider: 'p' }],
    [5],
    [['authorized', 7, 'c', 'p']],
  ],
  [
    'ends at a decline',
    60,
    [{ stage: 'declined', error: 'e', provider: 'p' }],
    [5],
    [['declined', 7, 'e', 'p']],
  ],
])('the poll %s', async ([, lifeSeconds, readings, expectedReads, expectedEnd]) => {
  const { clock, poller, readAt, told, isRunning } = poll(lifeSeconds, ...readings)
  await clock.advance(600_000)
  expect([readAt, told, isRunning]).toEqual([expectedReads, expectedEnd, expectedReads.length > 0])
  expect([poller.activeAttemptId, clock.armedDelays()]).toEqual([null, []])
})

test('a poke reads at once, but neither during a read nor right after one', async () => {
  const slow = Promise.withResolvers<BindStatus>()
  const { clock, poller, readAt } = poll(60, slow.promise)
  poller.poke()
  await clock.advance(6_000)
  poller.poke()
  slow.resolve({ stage: 'pending' })
  // Waiting 0 ms lets the slow read finish, and the poke at 6 s reads because the last read began
  // at 0. At 7.999 s only 1_999 ms have passed, so that poke is refused; at 8 s the floor of 2_000
  // is reached.
  for (const waitMs of [0, 1_999, 1]) {
    await clock.advance(waitMs)
    poller.poke()
  }
  expect(readAt).toEqual([0, 6, 8])
})

test('a stop ends only its own attempt, and a read that returns after it changes nothing', async () => {
  const late = Promise.withResolvers<BindStatus>()
  const { clock, poller, told } = poll(60, late.promise)
  await clock.advance(5_000)
  poller.stop(6)
  expect(poller.activeAttemptId).toBe(7)
  poller.stop(7)
  poller.start('next flow', 8, START + 60_000)
  // The old tick resumes here, finds that the current run is no longer its own and drops the
  // claim. Otherwise attempt 8 would be stopped by an answer to attempt 7.
  late.resolve({ stage: 'authorized', bindCode: 'of the old attempt' })
  await clock.advance(0)
  expect([told, poller.activeAttemptId]).toEqual([[], 8])
})
