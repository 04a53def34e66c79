import { expect, test } from 'vitest'
import { toSeriesDays, toShownDays } from './series-days.ts'

const EVENING = { startTime: '2026-12-27T19:00:00', timeZone: 'America/New_York', allDay: false }
const IN_TOKYO = { ...EVENING, seriesTimeZone: 'Asia/Tokyo' }
const ON_MONDAYS = { frequency: 'weekly', interval: 1, weekdays: ['MO'] } as const
const ON_SUNDAYS = { ...ON_MONDAYS, weekdays: ['SU'] } as const
const MONTHLY = { frequency: 'monthly', interval: 1, index: 'first', weekdays: ['MO'] } as const

test('a series falls on another weekday only where its own time zone is on another day', () => {
  expect(toShownDays(ON_MONDAYS, IN_TOKYO)).toEqual(ON_SUNDAYS)
  expect(toSeriesDays(ON_SUNDAYS, IN_TOKYO)).toEqual(ON_MONDAYS)
  const wholeDay = { ...IN_TOKYO, startTime: '2026-12-28T00:00:00', allDay: true }
  for (const date of [EVENING, wholeDay, { ...wholeDay, seriesTimeZone: 'America/Los_Angeles' }])
    expect(toShownDays(ON_MONDAYS, date)).toEqual(ON_MONDAYS)
  // The day before the first Monday need not be the first Sunday.
  expect(toShownDays(MONTHLY, IN_TOKYO)).toEqual(MONTHLY)
})
