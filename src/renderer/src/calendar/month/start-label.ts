/*
 * Turns an instant, or the start of an event, into hours and minutes in the given zone, padding
 * only the minutes.
 */
import { formatDigits, formatTwoDigits } from '#renderer/core/formats/digits.ts'
import { calendarTimeMs } from '#shared/calendar/event-time.ts'
import { zonedParts } from '#shared/calendar/zoned-time.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'

/** A short time such as "9:05" or "14:30". The month has no room for more. */
export const startLabel = ({ startTime }: Pick<CalendarEvent, 'startTime'>, timezone: string): string => {
  const startMs = calendarTimeMs(startTime, timezone)
  // The comparison is with null because 0 is a valid time, the first moment of 1970 in UTC.
  return startMs === null ? '' : shortTime(startMs, timezone)
}

export const shortTime = (timeMs: number, timezone: string): string => {
  const { hour, minute } = zonedParts(new Date(timeMs), timezone)
  return `${formatDigits(hour)}:${formatTwoDigits(minute)}`
}
