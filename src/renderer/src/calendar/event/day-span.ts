import { calendarTimeMs } from '#shared/calendar/event-time.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import { addDays, dayStart, daysBetween } from '../days.ts'
import { _allDayOrdinalRange } from '../grid/segments.ts'

/** The first and the last day, counted from 1 January 1970. */
export type DaySpan = Readonly<{ start: number; end: number }>

/** The days on which an event is listed. An event that ends at midnight is not listed on the day that begins then. */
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
const DAY_MS = 86_400_000

/** Turns a day such as "2024-09-08" into its number, counted from 1 January 1970. */
export const ordinalOfDay = (day: string): number => daysBetween(EPOCH_DAY, day)

export const dayOfOrdinal = (ordinal: number): string => addDays(EPOCH_DAY, ordinal)

/**
 * Start of each day by zone and day number. Thousands of events ask for the same few days, and calculating a start is
 * slow.
 */
const dayStarts = new Map<string, Map<number, number>>()

/** The instant at which a day begins. */
export const startOfOrdinal = (ordinal: number, timezone: string): number => {
  const known = dayStarts.get(timezone) ?? new Map<number, number>()
  dayStarts.set(timezone, known)
  const start = known.get(ordinal) ?? dayStart(dayOfOrdinal(ordinal), timezone).getTime()
  known.set(ordinal, start)
  return start
}

/** The number of the day on which an instant lies, counted from 1 January 1970. */
export const ordinalOf = (time: number, timezone: string): number => {
  // Local time is never a whole day away from UTC.
  const utcDay = Math.floor(time / DAY_MS)
  const hasBegun = (ordinal: number): boolean => startOfOrdinal(ordinal, timezone) <= time
  return [utcDay + 1, utcDay].find(hasBegun) ?? utcDay - 1
}
