import type { CalendarEvent } from '#shared/types/calendar-event.ts'

/** Creates an event of an hour on a Monday, in the calendar "team" of a Gmail account. */
export const exampleEvent = (fields: Partial<CalendarEvent> = {}): CalendarEvent => ({
  id: 'event',
  accountId: 'gmail-a',
  calendarId: 'team',
  source: 'google',
  title: 'Planning the garden',
  startTime: '2024-05-06T10:00:00Z',
  endTime: '2024-05-06T11:00:00Z',
  allDay: false,
  kind: 'personal',
  outOfOffice: null,
  recurring: false,
  recurrenceRule: null,
  isColleagueEvent: false,
  readOnly: false,
  ...fields,
})
