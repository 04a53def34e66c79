/*
 * Checks how suggested texts become a calendar event and how a missing or unusable end time is
 * filled in. Expected events list just the fields that matter to a row, and one test runs in a
 * fixed time zone because its result depends on the computer's zone.
 */
import { expect, test } from 'vitest'
import { exampleTodoAction } from '#tests/support/example-todo.ts'
import { runInZone } from '#tests/support/run-in-zone.ts'
import { partialScheduleFromSuggested, resolveTimedEndTime } from './schedule-prefill.ts'

const SHANGHAI = 'Asia/Shanghai'

// Shanghai is eight hours ahead of UTC, so 10:00Z becomes 18:00 and 23:00Z becomes 07:00 on the
// next day. An unknown zone leaves the time as written, and an end without a title or start gives
// no event.
test.for([
  [
    { suggestedTitle: 'Tea', suggestedStartTime: '2025-03-04T10:00:00Z', suggestedTimezone: SHANGHAI },
    { title: 'Tea', startTime: '2025-03-04T18:00:00', timezone: SHANGHAI, calendarReady: true },
  ],
  // The date is the one in the given zone.
  [
    { suggestedStartTime: '2025-03-04T23:00Z', suggestedEndTime: 'later', suggestedTimezone: SHANGHAI },
    { title: null, date: '2025-03-05', endTime: null, calendarReady: false },
  ],
  [
    { suggestedTitle: 'Tea', suggestedStartTime: '2025-03-04T10:00Z', suggestedTimezone: 'Nowhere' },
    { startTime: '2025-03-04T10:00Z' },
  ],
  [
    { suggestedStartTime: '2025-03-04' },
    { date: '2025-03-04', endTime: '2025-03-04', allDay: true, calendarReady: false },
  ],
  [
    { suggestedTitle: ' Tea ', suggestedStartTime: 'Friday' },
    { title: 'Tea', startTime: null, date: null },
  ],
  [{ suggestedTitle: ' ', suggestedEndTime: '2025-03-04T10:00' }, null],
] as const)('of %o comes %o', ([suggested, schedule]) => {
  const built = partialScheduleFromSuggested(exampleTodoAction(suggested))
  if (schedule) expect(built).toMatchObject(schedule)
  else expect(built).toBeNull()
})

test('an absolute time without a zone becomes local time', () => {
  // Berlin is one hour ahead of UTC in early March, so the start becomes 11:00. The end has no
  // offset and already counts as local time, so it stays 11:30.
  const entry = exampleTodoAction({
    suggestedTitle: 'Tea',
    suggestedStartTime: '2025-03-04T10:00:00Z',
    suggestedEndTime: '2025-03-04T11:30',
  })
  const module = new URL('schedule-prefill.ts', import.meta.url)
  const build = `rules.partialScheduleFromSuggested(${JSON.stringify(entry)})`
  expect(runInZone('Europe/Berlin', module, build)).toMatchObject({
    startTime: '2025-03-04T11:00:00',
    endTime: '2025-03-04T11:30:00',
    timezone: 'Europe/Berlin',
  })
})

// The added hour can cross midnight, as from 23:30 to 00:30, and keeps the separator, seconds and
// offset of the start.
test.for([
  ['2025-03-04T10:00', null, '2025-03-04T11:00'],
  ['2025-03-04T10:00', '2025-03-04T10:00', '2025-03-04T11:00'],
  ['2025-03-04 23:30:15.250+02:00', '2025-03-04 09:00+02:00', '2025-03-05 00:30:15.250+02:00'],
  // The end is 11:30 in the zone of the start.
  ['2025-03-04T10:00+02:00', '2025-03-04T09:30Z', '2025-03-04T09:30Z'],
  ['2025-03-04T10:00', 'next week', 'next week'],
  ['next week', null, 'next week'],
  [null, null, null],
] as const)('from %s to %s ends at %s', ([start, end, expected]) => {
  expect(resolveTimedEndTime(start, end)).toBe(expected)
})
