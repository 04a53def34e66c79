/*
 * Checks the key that lets equal fetches share an answer, and the date arithmetic in several time
 * zones. The date tests hand an expression as text to a run in the named zone and compare the
 * plain values that come back.
 */
import { expect, test } from 'vitest'
import { runInZone } from '#tests/support/run-in-zone.ts'
import { calendarFetchKey } from './schedule-rules.ts'

test('fetches of the same events have the same key', () => {
  expect(calendarFetchKey({ start: 'a', end: 'b' })).toBe(
    calendarFetchKey({ start: 'a', end: 'b', syncToken: null }),
  )
  // Each parameter has its own position in the key, so the same text as start and as end differs.
  expect(calendarFetchKey({ start: 'a' })).not.toBe(calendarFetchKey({ end: 'a' }))
})

const inZone = (zone: string, expression: string): unknown => {
  // Source text, not a function, since it is evaluated in the other run. Months are counted from
  // one here.
  const local = `d => [d.getFullYear(), d.getMonth() + 1, d.getDate(), d.getHours(), d.getMinutes()].join(' ')`
  return runInZone(
    zone,
    new URL('./schedule-rules.ts', import.meta.url),
    `(local => ${expression})(${local})`,
  )
}

test('days keep their clock time across a clock change, in unusual zones and where midnight is skipped', () => {
  // Berlin loses an hour on 29 March, so adding 24 hours would give ten o'clock instead of nine.
  const berlin = `[rules.addDays(new Date(2026, 2, 28, 9), 1), rules.startOfWeek(new Date(2026, 9, 25, 23, 30)),
    rules.startOfWeek(new Date(2026, 9, 31, 1))].map(local)`
  expect(inZone('Europe/Berlin', berlin)).toEqual(['2026 3 29 9 0', '2026 10 25 0 0', '2026 10 25 0 0'])

  // Midnight on Sunday 4 January is 18:30 UTC on the day before, as Kolkata is five and a half
  // hours ahead.
  const kolkata = 'rules.seg(rules.startOfWeek(new Date(2026, 0, 7)), new Date(0)).start'
  expect(inZone('Asia/Kolkata', kolkata)).toBe('2026-01-03T18:30:00.000Z')

  // On 6 September 2026 the clocks in Chile jump from midnight to one o'clock.
  const santiago =
    '[rules.startOfWeek(new Date(2026, 8, 9, 12)), rules.addDays(new Date(2026, 8, 5), 2)].map(local)'
  expect(inZone('America/Santiago', santiago)).toEqual(['2026 9 6 1 0', '2026 9 7 0 0'])

  // 31 February 2027 becomes 3 March. The seven days run from Monday to Sunday.
  const utc = `[rules.addMonths(new Date(2027, 0, 31), 1).toISOString(), ...[21, 22, 23, 24, 25, 26, 27]
    .map(day => rules.lastWorkingDayEndOfDayIso(new Date(2026, 11, day, 12)))].map(time => time.slice(0, 13))`
  // Monday goes back to Friday the 18th, and both Saturday and Sunday go back to Friday the 25th.
  const lastEvenings = [18, 21, 22, 23, 24, 25, 25].map(day => `2026-12-${day}T18`)
  expect(inZone('UTC', utc)).toEqual(['2027-03-03T00', ...lastEvenings])
})
