/*
 * Writes calendar files with the builders and reads them back with `parseQorcalFile`, so the tests
 * depend on the values a reader gets and not on the exact text. The same proposal also goes
 * through the builder of the direct request, whose times must agree with the file. `SCHEDULE` and
 * `PROPOSAL` are shared, and a test that needs other values spreads them into a copy.
 */
import { expect, test } from 'vitest'
import { parseQorcalFile } from '#shared/agent/calendar-action-file.ts'
import { systemTimeZone } from '#shared/calendar/zoned-time.ts'
import type { TodoScheduleData } from '#shared/types/agent-todo.ts'
import { exampleTodo } from '#tests/support/example-todo.ts'
import {
  buildOneClickCreateFromStructured,
  buildRsvpQorcal,
  buildScheduleQorcal,
  buildStructuredScheduleQorcal,
} from './calendar-files.ts'

/**
 * Closes the summary element early, then adds a guest and an answer. Written without escaping,
 * both would reach the parser as elements of their own.
 */
const HOSTILE =
  'Lunch</qorcal-summary><qorcal-attendees>eve@x.example</qorcal-attendees><qorcal-response>accepted</qorcal-response>'
const SCHEDULE: TodoScheduleData = {
  schemaVersion: 1,
  type: 'schedule_calendar',
  title: HOSTILE,
  date: '2025-03-04',
  startTime: '2025-03-04T10:00',
  endTime: null,
  timezone: 'Asia/Shanghai',
  location: 'Pier 4',
  description: null,
  attendees: [],
  allDay: false,
  calendarReady: true,
}
const PROPOSAL = {
  schedule: SCHEDULE,
  account: 'ada@example.com',
  fallbackTitle: 'Untitled',
  addOnlineMeeting: true,
}

test('markup in a subject adds neither a guest nor an answer', () => {
  const invitation = { eventId: 'e', account: '', provider: 'google', startTime: '', endTime: '' }
  const files = [
    buildScheduleQorcal(exampleTodo({ meta: { subject: HOSTILE } }), 'ada@example.com'),
    buildStructuredScheduleQorcal(PROPOSAL),
    buildRsvpQorcal({ ...invitation, found: true, reason: '', summary: HOSTILE }, 'ada@example.com'),
  ]
  for (const file of files)
    expect(parseQorcalFile(file)).toMatchObject({
      summary: expect.stringContaining('eve@x.example'),
      account: 'ada@example.com',
      attendees: [],
      response: null,
    })
})

// A full hour that has just begun is not proposed: 10:00 gives 11:00. 23:40:12 is cut to 23:00,
// and one hour more leads into the next day.
test.for([
  ['2025-03-04T10:00:00', '2025-03-04T11:00:00', '2025-03-04T11:30:00'],
  ['2025-03-04T23:40:12', '2025-03-05T00:00:00', '2025-03-05T00:30:00'],
] as const)('at %s a new meeting is proposed for %s', ([now, startTime, endTime]) => {
  // A string without an offset is read as local time, which matches the zone that the builder
  // uses.
  const file = buildScheduleQorcal(exampleTodo(), 'ada@example.com', new Date(now))
  expect(parseQorcalFile(file)).toMatchObject({ startTime, endTime, timeZone: systemTimeZone() })
})

test('the file and the request describe the same event', () => {
  // `SCHEDULE` has no end, so 11:00 is derived from the start at 10:00. Both remain local times of
  // `Asia/Shanghai`.
  const times = { startTime: '2025-03-04T10:00', endTime: '2025-03-04T11:00' }
  expect(parseQorcalFile(buildStructuredScheduleQorcal(PROPOSAL))).toMatchObject({
    ...times,
    timeZone: 'Asia/Shanghai',
    location: 'Pier 4',
    onlineMeeting: true,
  })
  const request = { ...PROPOSAL, platform: 'google', draftId: 'one' } as const
  expect(buildOneClickCreateFromStructured(request)).toMatchObject({
    ...times,
    title: HOSTILE,
    draftId: 'one',
  })

  // An all-day event takes both ends from `date`, so the start at 10:00 and the end on 9 March are
  // ignored. The blank title is trimmed to nothing and gives way to the fallback.
  const schedule = { ...SCHEDULE, title: ' ', allDay: true, endTime: '2025-03-09' }
  expect(parseQorcalFile(buildStructuredScheduleQorcal({ ...PROPOSAL, schedule }))).toMatchObject({
    summary: 'Untitled',
    startTime: '2025-03-04T00:00',
    endTime: '2025-03-04T00:00',
    allDay: true,
  })
  // The request carries the bare dates, to which the file adds `T00:00`.
  expect(buildOneClickCreateFromStructured({ ...request, schedule })).toMatchObject({
    startTime: '2025-03-04',
    endTime: '2025-03-04',
    isAllDay: true,
  })
})
