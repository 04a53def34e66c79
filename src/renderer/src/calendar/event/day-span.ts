import { calendarTimeMs } from '#shared/calendar/event-time.ts'
import { zonedParts } from '#shared/calendar/zoned-time.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import { addDays, daysBetween } from '../days.ts'
import { _allDayOrdinalRange, _civilOrdinal } from '../grid/segments.ts'

/** The first and the last day, counted from 1 January 1970. */
export type DaySpan = Readonly<{ start: number; end: number }>

/** The days on which an event is listed. One that ends at midnight is not on the day that begins then. */
export const eventDaySpan = (
  event: Pick<CalendarEvent, 'allDay' | 'startTime' | 'endTime'>,
  timezone: string,
): DaySpan | null => {
  if (event.allDay) {
    const [start, end] = _allDayOrdinalRange(event) ?? []
    return start === undefined || end === undefined ? null : { start, end }
  }
  const [startMs, endMs] = [event.startTime, event.endTime].map(time => calendarTimeMs(time, timezone))
  if (typeof startMs !== 'number' || typeof endMs !== 'number') return null
  const start = ordinalOf(startMs, timezone)
  return { start, end: Math.max(start, ordinalOf(endMs - 1, timezone)) }
}

const EPOCH_DAY = '1970-01-01'

/** Of a day such as "2024-09-08". */
export const ordinalOfDay = (day: string): number => daysBetween(EPOCH_DAY, day)

export const dayOfOrdinal = (ordinal: number): string => addDays(EPOCH_DAY, ordinal)

/** Of the day on which an instant lies, counted from 1 January 1970. */
export const ordinalOf = (time: number, timezone: string): number => {
  const { year, month, day } = zonedParts(new Date(time), timezone)
  return _civilOrdinal(year, month, day)
}
