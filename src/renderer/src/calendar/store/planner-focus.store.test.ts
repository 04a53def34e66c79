/*
 * Opens a calendar store at a fixed time, lets it focus events, and checks the range, the
 * planner's column and selection, and the focus request that result. Selections count half hours
 * from midnight, up to 48. Days are columns of the range, so the expected numbers depend on the
 * opening date: 1 September 2027 is a Wednesday, column 3 of the week from 29 August.
 */
import { expect, test } from 'vitest'
import { exampleEvent } from '#tests/support/example-event.ts'
import { openCalendarAt } from '#tests/support/store/calendar-at.ts'

const SELECTED = { day: 2, sourceEventId: 'event' }

// The start is rounded down to a half hour and the end up: 10.25 gives 20.5, then 21. An event
// without length still gets one slot, and a start at 24 is held at 47.
test.each([
  [
    { startHour: 9, endHour: 10.25 },
    { start: 18, end: 21 },
  ],
  [
    { startHour: 9, endHour: 9 },
    { start: 18, end: 19 },
  ],
  [
    { startHour: 23 + 40 / 60, endHour: 24 },
    { start: 47, end: 48 },
  ],
  [
    { startHour: 24, endHour: 24 },
    { start: 47, end: 48 },
  ],
  [{}, null],
])('a click on an event from %o selects %o in the planner', (hours, slots) => {
  const { calendar } = openCalendarAt('2027-09-01T12:00Z')
  calendar.focusEventInPlanner(exampleEvent(), { dayIndex: 2, ...hours })
  expect([calendar.plannerDateOffset, calendar.plannerSelection]).toEqual([
    2,
    slots && { ...slots, ...SELECTED },
  ])
})

// In New York the first event runs from 22:10 on 31 August past midnight, so its selection stops
// at 48. An end that cannot be read leaves range and planner untouched, on today's column 3.
test.each([
  ['2027-09-01T02:10:00Z', '2027-09-01T05:30:00Z', ['2027-08-29', 2, 44, 48]],
  ['2027-09-16T13:45:00Z', '2027-09-16T14:10:00Z', ['2027-09-12', 4, 19, 21]],
  ['2027-09-16T13:45:00Z', 'later', ['2027-08-29', 3, undefined, undefined]],
])('the planner selects the whole event from %s to %s', (startTime, endTime, expected) => {
  const { calendar } = openCalendarAt('2027-09-01T12:00Z', { calendar: 'America/New_York' })
  calendar.focusEventInPlanner(exampleEvent({ startTime, endTime }))
  const { start, end } = calendar.plannerSelection ?? {}
  expect([calendar.rangeFirstDay, calendar.plannerDateOffset, start, end]).toEqual(expected)
})

test('a view of three days does not move for an event on one of them', () => {
  const { calendar } = openCalendarAt('2027-09-01T12:00Z')
  calendar.setDaysShown(3)
  const times = { startTime: '2027-09-03T10:00:00Z', endTime: '2027-09-03T11:00:00Z' }
  calendar.focusEventInPlanner(exampleEvent(times))
  calendar.requestEventFocus({ eventId: 'event', startTimeIso: times.startTime })
  expect([calendar.rangeFirstDay, calendar.plannerDateOffset, calendar.plannerSelection?.day]).toEqual([
    '2027-09-01',
    2,
    2,
  ])
})

test('each request to show an event is a new one, and moves to its day if the start can be read', () => {
  const { calendar } = openCalendarAt('2027-09-01T12:00Z')
  // This start is 04:30 UTC on Sunday, 3 October, so the view goes to the week that begins on that
  // day.
  const request = { eventId: 'event', startTimeIso: '2027-10-02T23:30:00-05:00' }
  for (const nonce of [1, 2]) {
    calendar.requestEventFocus(request)
    expect(calendar.focusRequest).toEqual({ ...request, title: '', nonce })
    expect([calendar.rangeFirstDay, calendar.monthFirstDay]).toEqual(['2027-10-03', '2027-10-01'])
  }
  calendar.requestEventFocus({ ...request, startTimeIso: '', title: 'Tea' })
  expect([calendar.rangeFirstDay, calendar.focusRequest?.nonce]).toEqual(['2027-10-03', 3])

  calendar.setViewMode('month')
  calendar.requestEventFocus({ ...request, startTimeIso: '2027-09-30T10:00:00Z' })
  expect(calendar.monthFirstDay).toBe('2027-09-01')
})

test('an event has the columns on which it is shown, including hidden ones', () => {
  const { calendar } = openCalendarAt('2027-09-01T12:00Z')
  const timed = exampleEvent({ startTime: '2027-08-30T22:00:00Z', endTime: '2027-09-01T00:00:00Z' })
  // The end day is exclusive: Friday and Saturday are in this week, Sunday the 5th is not.
  // Saturday keeps column 6 even while weekends are hidden.
  const allDay = exampleEvent({
    id: 'whole days',
    allDay: true,
    startTime: '2027-09-03T00:00:00',
    endTime: '2027-09-06T00:00:00',
  })
  calendar.events = [timed, allDay, exampleEvent({ id: 'earlier' })]
  calendar.setHideWeekends(true)
  expect(calendar.eventColumnIndexes('event')).toEqual([1, 2])
  expect(calendar.eventColumnIndexes('whole days', allDay)).toEqual([5, 6])
  for (const id of ['earlier', 'unknown']) expect(calendar.eventColumnIndexes(id)).toEqual([])
})
