/*
 * Checks the conversions between instants and wall clocks, mostly around clock changes, where a
 * local time may be missing or occur twice. The expected instants fix which answer is chosen then.
 */
import { expect, test } from 'vitest'
import {
  isValidTimeZone,
  shortZoneAbbr,
  startOfZonedWeek,
  zonedDayStartUtc,
  zonedDecimalHour,
  zonedParts,
  zonedWallClockISO,
  zonedWallClockToUtc,
  zonedWeekDay,
} from './zoned-time.ts'

/**
 * Splits the text at every non-digit and returns the UTC instant, cut to minutes.
 */
const wallClock = (text: string, zone: string): string => {
  const [year = 0, month = 0, day = 0, hour = 0, minute = 0] = text.split(/\D/).map(Number)
  return zonedWallClockToUtc(year, month, day, hour, minute, zone).toISOString().slice(0, 16)
}

test.each([
  ['Asia/Kathmandu', '2024-05-01 09:00', '2024-05-01T03:15'],
  // The change to summer time skips this time.
  ['Europe/Berlin', '2024-03-31 02:30', '2024-03-31T01:30'],
  ['America/New_York', '2024-03-10 02:30', '2024-03-10T06:30'],
  // This time occurs twice.
  ['Europe/Berlin', '2024-10-27 02:30', '2024-10-27T01:30'],
  ['Europe/London', '2024-10-27 01:30', '2024-10-27T01:30'],
  ['America/New_York', '2024-11-03 01:30', '2024-11-03T05:30'],
  // These days have no midnight.
  ['America/Santiago', '2024-09-08 00:00', '2024-09-08T03:00'],
  ['Asia/Beirut', '2024-03-31 00:00', '2024-03-30T22:00'],
])('in %s the clock shows %s at %s UTC', (zone, text, instant) => {
  // For Berlin at 02:30 on 31 March, the first guess finds +2 hours and tries 00:30Z. There the
  // offset is +1, so the result is 01:30Z. Of a repeated time, Berlin gets the later instant and
  // New York the earlier one.
  expect(wallClock(text, zone)).toBe(instant)
})

test('converts every instant to its wall-clock time and back', () => {
  for (const zone of ['America/St_Johns', 'Europe/Berlin', 'Asia/Tokyo', 'Pacific/Apia'])
    for (let hour = 0; hour < 366 * 24; hour += 7) {
      // Date.UTC carries hours past 23 into later days. Steps of 7 hours reach every hour of the
      // day in turn.
      const instant = new Date(Date.UTC(2024, 0, 1, hour, 15))
      const parts = zonedParts(instant, zone)
      const found = zonedWallClockToUtc(parts.year, parts.month, parts.day, parts.hour, parts.minute, zone)
      // A repeated hour may come back as its twin, one hour off, but only on the dates when clocks
      // go back.
      const isRepeatedHour = Math.abs(found.getTime() - instant.getTime()) === 60 * 60 * 1000
      if (!isRepeatedHour || !/-(10-27|11-03)/.test(zonedWallClockISO(instant, zone)))
        expect(found, `${zone} ${instant.toISOString()}`).toEqual(instant)
    }
})

test('weeks begin on the chosen day, and their days are right across a clock change', () => {
  const zone = 'Europe/Berlin'
  const sunday = new Date('2024-03-31T10:00:00Z')
  // With Monday as first day, Sunday lies (0 - 1 + 7) % 7 = 6 days into its week, which gives 25
  // March.
  const week = startOfZonedWeek(sunday, zone, 1)
  expect(week).toEqual(zonedDayStartUtc(2024, 3, 25, zone))
  expect(startOfZonedWeek(sunday, zone)).toEqual(new Date('2024-03-30T23:00:00Z'))
  const monday = { dateUtc: new Date('2024-03-31T22:00:00Z'), year: 2024, month: 4, day: 1 }
  expect(zonedWeekDay(week, zone, 7)).toEqual(monday)
  // One calendar day back from 22:00Z is 23:00Z, not 22:00Z, because that Sunday has only 23
  // hours.
  expect(zonedWeekDay(monday.dateUtc, zone, -1).dateUtc).toEqual(new Date('2024-03-30T23:00:00Z'))
})

test('writes clock times and zones as text', () => {
  const noon = new Date('2024-01-05T12:03:09.999Z')
  expect(zonedWallClockISO(noon, 'America/New_York')).toBe('2024-01-05T07:03:09')
  // 13 + 45/60 + 30/3600 is about 13.7583; the milliseconds are left out.
  expect(zonedDecimalHour(new Date('2024-01-05T13:45:30.900Z'), 'UTC')).toBeCloseTo(13.7583, 4)
  expect(zonedParts(new Date('2024-01-07T05:00:00Z'), 'America/New_York')).toMatchObject({
    hour: 0,
    weekday: 0,
  })
  expect(['Mars/Olympus', 'Asia/Kolkata', ''].map(isValidTimeZone)).toEqual([false, true, false])
  expect([shortZoneAbbr(noon, 'America/New_York'), shortZoneAbbr(noon, 'Mars/Olympus')]).toEqual(['EST', ''])
  expect(() => zonedParts(noon, 'Mars/Olympus')).toThrow(RangeError)
})
