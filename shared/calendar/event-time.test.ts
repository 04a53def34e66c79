/*
 * Checks how time texts become instants, how an instant becomes a local day, and which events a
 * fetched period owns. Each call names its zone, so the computer's own zone should not affect a
 * result. The last test moves a window through a year week by week and takes its bounds from
 * zonedDayStartUtc, so it also relies on that function.
 */
import { expect, test } from 'vitest'
import { calendarTimeInstant, inFetchWindow, localDay } from './event-time.ts'
import { zonedDayStartUtc } from './zoned-time.ts'

// Berlin is two hours ahead of UTC in May, so 09:00:30 without a zone becomes 07:00:30Z. Digits
// after the third of a fraction are cut, not rounded. Hour 24 matches the pattern but rolls over
// to 4 May, so the date comparison rejects it.
test.each([
  ['2024-05-03T09:00:00Z', '2024-05-03T09:00:00.000Z'],
  ['2024-05-03T09:00:00.1234567+0530', '2024-05-03T03:30:00.123Z'],
  ['2024-05-03T09:00:00-02:30', '2024-05-03T11:30:00.000Z'],
  ['2024-05-03T09:00:30', '2024-05-03T07:00:30.000Z'],
  ['2024-05-03T00:00:00', '2024-05-02T22:00:00.000Z'],
  ['2024-05-03', '2024-05-02T22:00:00.000Z'],
  ['2024-02-30T09:00:00Z', null],
  ['2024-05-03T24:00:00Z', null],
  ['0001-01-01T00:00:00Z', null],
  ['3 May 2024', null],
  ['', null],
])('in Berlin "%s" is %s', (text, instant) => {
  const read = () => calendarTimeInstant(text, 'Europe/Berlin')
  if (instant) expect(read()).toBe(instant)
  else expect(read).toThrow(RangeError)
})

test('returns a local day, and whether it is exactly midnight', () => {
  const midnight = new Date('2024-05-02T22:00:00Z')
  expect(localDay(midnight, 'Europe/Berlin')).toEqual({
    date: '2024-05-03',
    clock: '00:00:00',
    midnight: true,
  })
  // The clock still shows 00:00:00 here; only the added milliseconds make this false.
  expect(localDay(new Date(midnight.getTime() + 1), 'Europe/Berlin').midnight).toBe(false)
})

test('a timed event belongs to the period in which it starts', () => {
  const window = { start: '2024-05-05T04:00:00Z', end: '2024-05-12T04:00:00Z', timezone: 'America/New_York' }
  const owns = (startTime: string) =>
    inFetchWindow(window)({ allDay: false, startTime, endTime: '2024-05-30T00:00:00Z' })
  // The second text has no zone, so it means midnight in New York, 04:00Z, exactly the start. Both
  // bounds count for timed events.
  expect(['2024-05-05T03:59:59.999Z', '2024-05-05T00:00:00', '2024-05-12T04:00:00Z'].map(owns)).toEqual([
    false,
    true,
    true,
  ])
  expect(['2024-05-12T04:00:00.001Z', 'soon'].map(owns)).toEqual([false, false])
  const event = { allDay: false, startTime: '2024-05-06T00:00:00Z' }
  expect(inFetchWindow({ ...window, end: 'later' })(event)).toBe(false)
})

// In Santiago the clock skips midnight on a Sunday in September, so that week starts at 01:00.
test.each(['America/New_York', 'Europe/Berlin', 'Asia/Tokyo', 'America/Santiago'])(
  'in %s each week of a year has its own all-day events and none of its neighbours',
  zone => {
    // Day 0 is Sunday, 7 January 2024. Date.UTC carries over month ends and accepts -1, which
    // gives 6 January.
    const dateAfter = (days: number) => new Date(Date.UTC(2024, 0, 7 + days)).toISOString().slice(0, 10)
    const startOf = (days: number) => {
      const [year = 0, month = 0, day = 0] = dateAfter(days).split('-').map(Number)
      return zonedDayStartUtc(year, month, day, zone).toISOString()
    }
    // The end date is exclusive: one day from 7 January ends on the 8th.
    const event = (firstDay: number, days: number) => ({
      allDay: true,
      startTime: `${dateAfter(firstDay)}T00:00:00`,
      endTime: `${dateAfter(firstDay + days)}T00:00:00`,
    })
    for (let day = 0; day < 364; day += 7) {
      const window = { start: startOf(day), end: startOf(day + 7), timezone: zone }
      const owned = [
        [event(day - 1, 1), false],
        [event(day, 1), true],
        [event(day + 6, 1), true],
        [event(day + 7, 1), false],
        // From Saturday to Sunday, so it belongs to both weeks.
        [event(day - 1, 2), true],
        [event(day + 6, 2), true],
        // Without an end it lasts one day.
        [{ ...event(day + 7, 1), endTime: '' }, false],
      ] as const
      expect(
        owned.map(([candidate]) => inFetchWindow(window)(candidate)),
        `${window.start} in ${zone}`,
      ).toEqual(owned.map(([, isOwned]) => isOwned))
    }
  },
)
