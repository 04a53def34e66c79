/*
 * Checks which days the week view shows and how the planner's day, its selection and the clock
 * follow when the range changes shape, moves, or time passes. The planner and the selection are
 * stored as column numbers, so the same day gets another number whenever the first day of the
 * range changes.
 */
import { createPinia, disposePinia } from 'pinia'
import { expect, test, vi } from 'vitest'
import { BRIDGE_GLOBAL } from '#shared/bridge/vedovud-bridge.ts'
import { openCalendarAt } from '#tests/support/store/calendar-at.ts'
import { useCalendar } from './use-calendar.ts'
import { useHideWeekends, useWeekStart } from './week-preferences.ts'

test('the planner keeps its day and its selection when more or fewer days are shown', () => {
  const { calendar, usageEvents } = openCalendarAt('2027-09-02T12:00Z')
  const planner = () => [calendar.rangeFirstDay, calendar.plannerDateOffset, calendar.plannerSelection?.day]
  calendar.setPlannerSelection({ start: 18, end: 20, day: 5 })
  expect(planner()).toEqual(['2027-08-29', 4, 5])
  // Three days begin at the planner's day, Thursday the 2nd. The selected Friday therefore goes
  // from column 5 to 1, and back to 5 with the whole week.
  calendar.setDaysShown(3)
  expect(planner()).toEqual(['2027-09-02', 0, 1])
  calendar.setDaysShown(7)
  expect([planner(), calendar.plannerSelection]).toEqual([
    ['2027-08-29', 4, 5],
    { start: 18, end: 20, day: 5 },
  ])
  calendar.setWeekStart(1)
  expect(planner()).toEqual(['2027-08-30', 3, 4])
  calendar.setDaysShown(1)
  // The second call changes nothing and must not be tracked again. Friday is outside the single
  // day, so the selection is gone.
  calendar.setDaysShown(1)
  expect(planner()).toEqual(['2027-09-02', 0, undefined])
  expect(usageEvents).toEqual([3, 7, 1].map(days => ['cal_days_shown_changed', { days }]))

  calendar.setPlannerSelection({ start: 18, end: 20, day: 0 })
  // The range already begins on this day, so the selection stays; only a move to another first day
  // clears it.
  calendar.goToThisWeek()
  expect(planner()).toEqual(['2027-09-02', 0, 0])
  calendar.goToNextWeek()
  expect(planner()).toEqual(['2027-09-03', 0, undefined])

  // The same hours in another zone would be another time.
  calendar.setPlannerSelection({ start: 18, end: 20, day: 0 })
  calendar.setReferenceTz('Asia/Tokyo')
  expect(planner()).toEqual(['2027-09-03', 0, undefined])
})

test('a calendar opened on a hidden day selects a visible one', () => {
  openCalendarAt('2027-09-05T12:00Z')
  const getItem = (key: string) => (key.endsWith('hideWeekends') ? '1' : null)
  vi.stubGlobal('localStorage', { getItem, setItem: () => undefined })
  const pinia = createPinia()
  expect(useCalendar(pinia).plannerDateOffset).toBe(1)
  disposePinia(pinia)
})

test.each([
  ['de-DE', 1],
  ['en-US', 0],
  ['ar-EG', 0],
])('by default, the week begins as usual in the region %s', (region, first) => {
  openCalendarAt('2027-09-05T12:00Z')
  vi.stubGlobal(BRIDGE_GLOBAL, { locale: { getSystemRegion: () => region } })
  const pinia = createPinia()
  expect(useCalendar(pinia).weekStart).toBe(first)
  disposePinia(pinia)
})

test('only a whole week hides its weekend, and the planner moves to a visible day', () => {
  const { calendar } = openCalendarAt('2027-09-04T12:00Z')
  const [{ weekStart, setWeekStart }, { hideWeekends, setHideWeekends }] = [useWeekStart(), useHideWeekends()]
  const columns = () => [
    calendar.visibleWeekDays.map(({ dayNum }) => dayNum).join(' '),
    calendar.dayIndexOfVisibleColumn(0),
    calendar.plannerDateOffset,
  ]
  expect(columns()).toEqual(['29 30 31 1 2 3 4', 0, 6])
  setHideWeekends(true)
  expect([columns(), calendar.visibleDayCount]).toEqual([['30 31 1 2 3', 1, 5], 5])
  setWeekStart(1)
  expect([columns(), weekStart.value, hideWeekends.value]).toEqual([['30 31 1 2 3', 0, 4], 1, true])
  calendar.setDaysShown(3)
  calendar.setPlannerDay(2)
  // With three days shown, only the setting changes. Reshaping would begin the range at the
  // planner's day, the 5th.
  setWeekStart(0)
  expect(columns()).toEqual(['3 4 5', 0, 2])
})

test('the clock is updated at every full minute, and changes to the next day at midnight', () => {
  const { calendar } = openCalendarAt('2027-09-04T21:58:40Z', { calendar: 'Europe/Berlin' })
  const clock = () => [calendar.todayIndex, calendar.nowHour.toFixed(2)]
  // It is 23:58:40 in Berlin, so the first full minute is 20 seconds away. Both 23:58:40 and 23:59
  // round to 23.98. A minute later it is Sunday, outside this week, hence -1.
  vi.advanceTimersByTime(19_999)
  expect(clock()).toEqual([6, '23.98'])
  vi.advanceTimersByTime(1)
  expect(clock()).toEqual([6, '23.98'])
  vi.advanceTimersByTime(60_000)
  expect(clock()).toEqual([-1, '0.00'])
  calendar.goToNextWeek()
  expect(calendar.todayIndex).toBe(0)
})
