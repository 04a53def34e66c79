/*
 * Converts a planned meeting into the data for a calendar entry, working out the end from its
 * start and length.
 */
import { timeOfPlanned } from '../../calendar/planned-time.ts'
import type { SampleMeeting } from '../../sample/agent/todos.ts'

/** What the application needs to enter a proposed meeting with one click. */
export const planSchedule = ({ title, location, attendees = [], ...planned }: SampleMeeting): object => {
  const { start, lengthMs, timeZone } = timeOfPlanned(planned)
  // Local clock arithmetic: 23:30 plus 3,600,000 ms is 00:30 on the next day, whatever the time
  // zone.
  const end = Temporal.PlainDateTime.from(start).add({ milliseconds: lengthMs })
  return {
    schema_version: 1,
    type: 'schedule_calendar',
    title,
    date: start.slice(0, 10),
    start_time: start,
    end_time: String(end),
    timezone: timeZone,
    location: location ?? null,
    attendees,
    all_day: false,
    calendar_ready: true,
  }
}
