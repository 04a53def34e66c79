/*
 * Checks the slot arithmetic against moments that the tests pass in as now, so no clock has to be
 * faked. The cases cover rounding and the lead time, the far end of a one-day horizon, days on
 * which the clock changes, and the labels for distances. The time zone cases set TZ first and
 * build their dates afterwards, because a date takes its local time from the zone that holds at
 * that moment.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { ScheduleSendSlots, scheduleSendSlots as slots } from './schedule-slots.ts'

// A zone left in TZ would shift the local times of the tests that follow.
afterEach(() => void vi.unstubAllEnvs())

const at = (time: string) => new Date(`2027-01-11T${time}`)

test('slots begin strictly after the lead time and end at the horizon', () => {
  expect([at('10:02:30'), at('10:05:00')].map(now => slots.defaultSlot(now))).toEqual([
    at('10:10'),
    at('10:15'),
  ])
  // A time on the step stays, because one millisecond is taken off before the next step is sought;
  // one millisecond past it leads to 10:10.
  expect([at('10:05'), at('10:05:00.001')].map(time => slots.ceilToStep(time))).toEqual([
    at('10:05'),
    at('10:10'),
  ])

  // One day from 21:52 ends at 21:52 tomorrow, floored to 21:50. Hence 21 is tomorrow's last hour,
  // and a wish for 23:00 falls back to 21:50.
  const oneDay = new ScheduleSendSlots({ maxDays: 1 })
  const [now, today, tomorrow] = [at('21:52'), at('00:00'), new Date('2027-01-12T00:00')]
  expect(oneDay.dates(now)).toEqual([today, tomorrow])
  expect([oneDay.hours(today, now), oneDay.hours(tomorrow, now).at(-1)]).toEqual([[22, 23], 21])
  expect(oneDay.reconcile(today, 22, 19, now)).toEqual(at('22:15'))
  expect(oneDay.reconcile(today, 8, 0, now)).toEqual(at('22:00'))
  expect(oneDay.reconcile(tomorrow, 23, 0, now)).toEqual(new Date('2027-01-12T21:50'))
  // The first time comes before the earliest slot, the second is off the step by a minute, the
  // third by a second.
  expect([at('21:55'), at('22:01'), at('22:05:01')].some(time => oneDay.isSelectable(time, now))).toBe(false)
})

// Where clocks go forward an hour is missing, in Santiago the one at midnight. Where they go back
// an hour occurs twice but must still be listed.
test.each([
  ['Europe/Berlin', '2027-03-28', [2]],
  ['Europe/Berlin', '2027-10-31', []],
  ['America/Santiago', '2027-09-05', [0]],
  ['America/Santiago', '2027-04-03', []],
])(
  'in %s the clock change of %s lists each day once and only slots that exist',
  (zone, date, skippedHours) => {
    vi.stubEnv('TZ', zone)
    const now = at('12:00')
    const days = slots.dates(now)
    // The Swedish format is year-month-day, which matches the dates in the table.
    const listed = days.map(day => day.toLocaleDateString('sv'))
    expect([listed.length, new Set(listed).size]).toEqual([365, 365])

    // If the date were not listed, now would stand in, and its passed hours would fail the check
    // below.
    const day = days[listed.indexOf(date)] ?? now
    const hours = slots.hours(day, now)
    expect([...Array(24).keys()].filter(hour => !hours.includes(hour))).toEqual(skippedHours)
    for (const hour of hours)
      for (const minute of slots.minutes(day, hour, now)) {
        const slot = slots.reconcile(day, hour, minute, now)
        expect([slot.getHours(), slot.getMinutes(), slots.isSelectable(slot, now)]).toEqual([
          hour,
          minute,
          true,
        ])
      }
  },
)

test('during the second pass of a repeated hour its remaining slots lie ahead', () => {
  vi.stubEnv('TZ', 'Europe/Berlin')
  // The offset +01:00 picks the second pass through 02:41; the first had +02:00. Minutes 50 and 55
  // of the first pass are over, so the search must go on to their second instants.
  const [day, now] = [new Date('2027-10-31T00:00'), new Date('2027-10-31T02:41+01:00')]
  expect(slots.earliest(now)).toEqual(new Date('2027-10-31T02:50+01:00'))
  expect(slots.minutes(day, 2, now)).toEqual([50, 55])
  expect(slots.reconcile(day, 2, 55, now)).toEqual(new Date('2027-10-31T02:55+01:00'))
})

// Minutes are rounded before the unit is chosen: 59.5 becomes 60 and thus an hour. 1425 minutes
// round to 24 hours but stay on the same calendar day, so they are not yet "tomorrow". Ten days
// divided by seven round to one week.
test.each([
  [0, 'now'],
  [1.5, 'in 2 minutes'],
  [59.5, 'in about 1 hour'],
  [1425, 'in about 24 hours'],
  [1440, 'tomorrow'],
  [6 * 1440, 'in 6 days'],
  [10 * 1440, 'in about 1 week'],
  [60 * 1440, 'in about 2 months'],
])('%d minutes after midnight are "%s"', (minutes, label) => {
  const now = at('00:00')
  expect(slots.relativeLabel(new Date(now.getTime() + minutes * 60_000), now)).toBe(label)
})
