/*
 * Tests the restarts that install a waiting update while the user is away. The pure decision is
 * tested first, with values exactly at its limits, then the scheduler on a manual clock, and at
 * last the whole update service with an installation that fails. The count of attempts is kept in
 * a ledger on disk, which the schedulers of one test share, so opening another scheduler imitates
 * another start of the application.
 */
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { appFacts } from '#platform/process/app-facts.ts'
import { manualClock } from '#tests/support/manual-clock.ts'
import { openUpdates } from '#tests/support/open-updates.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import {
  decideForcedRestart,
  type ForcedRestartNeeds,
  ForcedRestartScheduler,
  type ForcedRestartSituation,
  type HoldReason,
  readForcedRestartLedger,
  recordForcedRestartAttemptSync,
  settleForcedRestartLedger,
} from './forced-restart.ts'

const MINUTE_MS = 60_000
const HOUR_MS = 60 * MINUTE_MS
const DAY_MS = 24 * HOUR_MS
const NOW = Date.UTC(2026, 5, 10)

// The ledger functions take no path and follow appFacts, so without a new folder the attempts of
// one test would count in the next.
beforeEach(() => {
  const folder = temporaryFolder()
  appFacts.moveFolders({ userDataFolder: folder, logsFolder: folder })
})

/**
 * Every limit is met with nothing to spare: a build age of 14 days, 4 hours of uptime, 30 idle
 * minutes, and 2 of 3 attempts spent. One millisecond less in a time is therefore enough to hold
 * the restart back.
 */
const restarts: ForcedRestartSituation = {
  buildTimeMs: NOW - 14 * DAY_MS,
  nowMs: NOW,
  uptimeMs: 4 * HOUR_MS,
  idleMs: 30 * MINUTE_MS,
  targetVersion: '2.0.0',
  blocked: undefined,
  attemptsSpent: 2,
}

/**
 * The order is part of the expectation: when several reasons apply, the earliest row wins. The
 * last value tells whether the update still qualifies, which it does where only a sign-in, more
 * uptime or an idle user is awaited.
 */
const holds: readonly (readonly [HoldReason, Partial<ForcedRestartSituation>, qualifies: boolean])[] = [
  ['no_staged_update', { targetVersion: undefined }, false],
  ['not_staged', { blocked: 'not_staged' }, false],
  ['auth_required', { blocked: 'auth_required' }, true],
  ['unknown_build_time', { buildTimeMs: 0 }, false],
  ['build_not_stale', { buildTimeMs: NOW - 14 * DAY_MS + 1 }, false],
  ['attempts_exhausted', { attemptsSpent: 3 }, false],
  ['uptime_too_short', { uptimeMs: 4 * HOUR_MS - 1 }, true],
  ['user_active', { idleMs: 30 * MINUTE_MS - 1 }, true],
]

test('restarts only if nothing prevents it, and returns the first reason otherwise', () => {
  expect(decideForcedRestart(restarts)).toEqual({
    restart: true,
    qualifies: true,
    buildAgeDays: 14,
    attempt: 3,
  })
  for (const [place, [reason, change, qualifies]] of holds.entries()) {
    expect(decideForcedRestart({ ...restarts, ...change })).toMatchObject({
      restart: false,
      reason,
      qualifies,
    })
    // Applies this row's change together with those of all later rows. They are reversed because
    // some set the same field and the last assignment wins: buildTimeMs must end as 0 for
    // unknown_build_time, not as the value of build_not_stale. Only the mapped copy is reversed,
    // not the table.
    const later = holds.slice(place).map(([, laterChange]) => laterChange)
    const withAllLater = Object.assign({ ...restarts }, ...later.reverse())
    expect(decideForcedRestart(withAllLater)).toMatchObject({ reason })
  }
})

/** Opens a scheduler with an old build, whose user is away. */
const openScheduler = (changes: Partial<ForcedRestartNeeds> = {}) => {
  const clock = manualClock(NOW)
  const events: string[] = []
  const installations: number[] = []
  const scheduler = new ForcedRestartScheduler({
    clock,
    readIdleMs: async () => HOUR_MS,
    getUptimeMs: () => DAY_MS,
    buildTimeMs: NOW - 20 * DAY_MS,
    getBlocker: () => undefined,
    install: () => {
      installations.push(clock.now())
      return true
    },
    // Shortens an event to one line, such as "restart_eligible 1 none" or "restart_abandoned 3".
    // Properties that an event lacks are left out.
    track: (name, { attempt, attempts, hold_reason } = {}) =>
      void events.push(
        [name.replace('update_forced_restart', 'restart'), attempt ?? attempts, hold_reason]
          .filter(part => part !== undefined)
          .join(' '),
      ),
    ...changes,
  })
  return { clock, events, installations, scheduler }
}

test('three starts of the application try to install a version once each, and the next one gives up', async () => {
  const events: string[] = []
  for (let start = 1; start <= 4; start += 1) {
    // The clock and the scheduler are new in each round, and only the ledger carries the count
    // over.
    const next = openScheduler()
    next.scheduler.arm('2.0.0')
    await next.clock.advance(HOUR_MS)
    expect([next.installations.length, next.scheduler.isArmed()]).toEqual([start < 4 ? 1 : 0, false])
    // Arming again works even after the third start, whose attempt was the last one allowed. It is
    // refused once a scheduler has given up, and the single abandoned event below shows that this
    // is not reported twice.
    next.scheduler.arm('2.0.0')
    expect(next.scheduler.isArmed()).toBe(start < 4)
    events.push(...next.events)
  }
  expect(events).toEqual([
    ...[1, 2, 3].flatMap(attempt => [`restart_eligible ${attempt} none`, `restart ${attempt}`]),
    'restart_abandoned 3',
  ])
  // Settling with a version other than the recorded one keeps the count, so a start that still
  // runs the old version does not win new attempts. Settling with the recorded version removes it.
  settleForcedRestartLedger('1.0.0')
  expect(readForcedRestartLedger()).toMatchObject({ version: '2.0.0', attempts: 3 })
  settleForcedRestartLedger('2.0.0')
  expect(readForcedRestartLedger()).toBeUndefined()
})

// An idle time that cannot be used is treated like an active user: the restart is held back, but
// the scheduler stays armed. Three hours pass here, yet the eligible event comes only once.
test.for<[string, ForcedRestartNeeds['readIdleMs']]>([
  ['unknown', async () => undefined],
  ['no number', async () => Number.NaN],
  ['impossible to read', () => Promise.reject(new Error('No bus'))],
  ['short', async () => MINUTE_MS],
])('an idle time that is %s never restarts anything', async ([, readIdleMs]) => {
  const { clock, events, installations, scheduler } = openScheduler({ readIdleMs })
  scheduler.arm('2.0.0')
  await clock.advance(DAY_MS / 8)
  expect([installations, events]).toEqual([[], ['restart_eligible 1 user_active']])
  expect(scheduler.isArmed()).toBe(true)
})

test('nothing is installed if the update is withdrawn while the idle time is being read', async () => {
  const idleTime = Promise.withResolvers<number>()
  const { clock, installations, scheduler } = openScheduler({ readIdleMs: () => idleTime.promise })
  scheduler.arm('2.0.0')
  await clock.advance(MINUTE_MS)
  scheduler.disarm()
  // The answer comes after the withdrawal and would be long enough, an hour where 30 minutes
  // suffice, so only the disarming can prevent the installation.
  idleTime.resolve(HOUR_MS)
  await clock.advance(HOUR_MS)
  expect(installations).toEqual([])
})

test('a declined installation does not count as an attempt, and a build of unknown age is not replaced', async () => {
  const declined = openScheduler({ install: () => false })
  const ageless = openScheduler({ buildTimeMs: 0 })
  for (const { clock, scheduler } of [declined, ageless]) {
    scheduler.arm('2.0.0')
    await clock.advance(HOUR_MS)
    expect(scheduler.isArmed()).toBe(false)
  }
  expect([declined.events, ageless.events]).toEqual([['restart_eligible 1 none'], []])
  expect(readForcedRestartLedger()).toBeUndefined()
  // Three spent attempts belong to version 1.9.0 alone and do not stop 2.0.0. The refusal above
  // does not block arming again either.
  recordForcedRestartAttemptSync('1.9.0', 3, NOW)
  declined.scheduler.arm('2.0.0')
  expect(declined.scheduler.isArmed()).toBe(true)
})

test('a failing installation is tried three times per version, even if the count cannot be stored', async () => {
  const environment = {
    appVersion: '1.0.0',
    buildTime: Date.now() - 20 * DAY_MS,
    bundleId: '',
    channelName: 'linux-x64' as const,
    getUpdateURL: () => '',
    getURL: (path: string) => path,
  }
  const updates = openUpdates({ needs: { environment, readIdleMs: async () => HOUR_MS } })
  const { clock, feed, folder, service, stage, takeEvents, updater } = updates
  // A folder in the place of the ledger file makes storing the count fail, so the limit has to
  // hold within the running process.
  mkdirSync(join(folder, 'forced-restart.json'))
  let attempts = 0
  updater.quitAndInstall = () => {
    attempts += 1
    throw new Error('No space left')
  }
  feed.newest = '2.0.0'
  await service.checkForUpdates()
  stage()
  // Stops one minute short of the four hours of uptime that a restart needs. The six hours that
  // follow leave room for more than three attempts, so the count of 3 shows the limit at work.
  await clock.advance(4 * HOUR_MS - MINUTE_MS)
  expect(attempts).toBe(0)
  await clock.advance(DAY_MS / 4)
  expect(attempts).toBe(3)
  expect(service.getStatus()).toMatchObject({ downloaded: true, installing: false })
  const names = takeEvents().map(([name]) => name)
  expect(names.filter(name => /forced|install/.test(name))).toEqual([
    'update_forced_restart_eligible',
    ...[1, 2, 3].flatMap(() => [
      'update_install_confirmed',
      'update_forced_restart',
      'update_install_failed',
    ]),
    'update_forced_restart_abandoned',
  ])

  // A newer version gets three attempts of its own, which makes six in total.
  feed.newest = '2.0.1'
  await service.checkForUpdates()
  stage()
  await clock.advance(DAY_MS / 4)
  expect(attempts).toBe(6)
})
