import { formatEventDate, formatEventTimeRange } from '#shared/calendar/event-format.ts'
import { calendarTimeMs } from '#shared/calendar/event-time.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'

type When = Readonly<{ date: string; range: string; zoneLabel: string }>

/** The date and time of an event as texts. Each is empty where there is nothing to show. */
export const describeWhen = (
  { startTime, endTime, allDay }: Pick<CalendarEvent, 'startTime' | 'endTime' | 'allDay'>,
  timezone: string,
  locale: string,
): When => {
  if (allDay) {
    // The times of an all-day event can name any midnight, but its days are the same in every zone.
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
