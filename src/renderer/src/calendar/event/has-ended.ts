import { calendarTimeMs } from '#shared/calendar/event-time.ts'
import { zonedParts } from '#shared/calendar/zoned-time.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import { _allDayOrdinalRange, _civilOrdinal } from '../grid/segments.ts'

/** An all-day event ends with the user's day, in whichever zone it was created. */
export const hasEnded = (event: CalendarEvent, now: number, timezone: string): boolean => {
  if (!event.allDay) return (calendarTimeMs(event.endTime, timezone) ?? Number.POSITIVE_INFINITY) <= now
  const { year, month, day } = zonedParts(new Date(now), timezone)
  const [, lastDay] = _allDayOrdinalRange(event) ?? []
  return lastDay !== undefined && lastDay < _civilOrdinal(year, month, day)
}
