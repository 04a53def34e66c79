/*
 * Checks the text for a schedule's next run: how the server's time is read, which zone is used and
 * how the locale shapes the result. The cases build a schedule and format it while the process is
 * set to New York, so the expected texts do not depend on the computer that runs them.
 */
import { expect, test } from 'vitest'
import type { SkillSchedule } from '#shared/types/agent-home.ts'
import { formatNextRun } from './next-run.ts'

const scheduleAt = (nextRunAt: string | null, timeZoneCity = '', timeZone = ''): SkillSchedule => ({
  actionId: 'run',
  isActive: true,
  pausedReason: null,
  nextRunAt,
  scheduleConfig: {},
  timeZone,
  timeZoneCity,
  emailDelivery: false,
  emailDeliveryAccounts: null,
})
const showInNewYork = (schedule: SkillSchedule, locale = 'en-US'): string => {
  const zoneBefore = process.env.TZ
  process.env.TZ = 'America/New_York'
  try {
    // Some locale data puts a narrow no-break space before AM or PM. Plain spaces make the texts
    // comparable.
    return formatNextRun(schedule, locale).replaceAll(/\s/g, ' ')
  } finally {
    // Assigning undefined to an entry of `process.env` stores the text "undefined", so a variable
    // that was not set has to be deleted.
    if (zoneBefore === undefined) delete process.env.TZ
    else process.env.TZ = zoneBefore
  }
}

test.each([
  // Two runs with the American change of clocks between them.
  ['2026-03-04T01:35:00Z', 'Asia/Kolkata', 'Wed, Mar 4, 7:05 AM GMT+5:30'],
  ['2026-03-11T01:35:00Z', 'Asia/Kolkata', 'Wed, Mar 11, 7:05 AM GMT+5:30'],
  // A time without a zone is in UTC.
  ['2026-03-04T01:35:00', 'Asia/Kolkata', 'Wed, Mar 4, 7:05 AM GMT+5:30'],
  ['2026-03-04T01:35:00+02:00', 'Asia/Kolkata', 'Wed, Mar 4, 5:05 AM GMT+5:30'],
  // A schedule without a named zone shows the time of this computer.
  ['2026-03-04T15:00:00Z', '+08:00', 'Wed, Mar 4, 10:00 AM EST'],
  ['2026-03-11T15:00:00Z', 'Atlantis/Harbour', 'Wed, Mar 11, 11:00 AM EDT'],
  ['2026-03-11T15:00:00Z', '', 'Wed, Mar 11, 11:00 AM EDT'],
  ['soon', 'Asia/Kolkata', ''],
  [null, 'Asia/Kolkata', ''],
])('shows the run at %s in the zone "%s" as "%s"', (nextRunAt, zone, shown) => {
  expect(showInNewYork(scheduleAt(nextRunAt, zone))).toBe(shown)
})

test('the second field gives the time zone when the first is empty', () => {
  expect(showInNewYork(scheduleAt('2026-03-04T01:35:00Z', '', 'Asia/Kolkata'), 'de-DE')).toBe(
    'Mi., 4. März, 07:05 GMT+5:30',
  )
})
