import { formatEventDate, formatEventTimeRange } from '#shared/calendar/event-format.ts'
import { calendarTimeMs } from '#shared/calendar/event-time.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'

type When = Readonly<{ date: string; range: string; zoneLabel: string }>

/** The day and the hours of an event, as texts. Each is empty where there is nothing to say. */
export const describeWhen = (
  { startTime, endTime, allDay }: Pick<CalendarEvent, 'startTime' | 'endTime' | 'allDay'>,
  timezone: string,
  locale: string,
): When => {
  if (allDay) {
    // Whole days are the same everywhere, whatever midnight the text names.
    const [first, end] = [startTime, endTime].map(time => time.slice(0, 10))
    return { date: formatEventDate(first, end, 'UTC', locale, true), range: '', zoneLabel: '' }
  }
  const [start, end] = [startTime, endTime].map(time => {
    const timeMs = calendarTimeMs(time, timezone)
    return timeMs === null ? null : new Date(timeMs).toISOString()
  })
  return {
    date: formatEventDate(start, end, timezone, locale),
    ...formatEventTimeRange(start, end, timezone, locale),
  }
}
