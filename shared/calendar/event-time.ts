// Reads the time texts of events, in every process. The date parser is never used for them: it would take a
// text without a zone in that of the computer.

import type { CalendarEvent, CalendarWindow } from '#shared/types/calendar-event.ts'
import { zonedParts, zonedWallClockToUtc, zonedWeekDay } from './zoned-time.ts'

const TIME_TEXT =
  /^(\d{4})-(\d\d)-(\d\d)(?:[T ](\d\d):(\d\d)(?::(\d\d)(?:\.(\d+))?)?)? ?(Z|[+-]\d\d:?\d\d)?$/i
const SECOND_MS = 1000

export const namesZone = (time: string): boolean => /[T ].*(?:Z|[+-]\d\d:?\d\d)$/i.test(time)

/**
 * Returns the instant as ISO text. A text with "Z" or an offset names one; any other is a wall-clock time in
 * the zone, also the midnight of an all-day event. Throws when it cannot read the text or the zone.
 */
export const calendarTimeInstant = (time: string, timezone: string): string => {
  const timeMs = readTime(time, timezone)
  if (timeMs === null) throw new RangeError('unreadable calendar time')
  return new Date(timeMs).toISOString()
}

/** Returns milliseconds since 1970, or null for a time that cannot be read. */
export const calendarTimeMs = (time: string, timezone: string): number | null => {
  try {
    return readTime(time, timezone)
  } catch {
    return null
  }
}

/** Works with numbers alone, since every list of thousands of events reads each of their times. */
const readTime = (time: string, timezone: string): number | null => {
  const match = TIME_TEXT.exec(time)
  if (!match) return null
  const [year, month, day] = [Number(match[1]), Number(match[2]), Number(match[3])]
  const [hour, minute, second] = [Number(match[4] ?? 0), Number(match[5] ?? 0), Number(match[6] ?? 0)]
  const ms = Number((match[7] ?? '').padEnd(3, '0').slice(0, 3))
  const wallClockMs = Date.UTC(year, month - 1, day, hour, minute, second, ms)
  const date = new Date(wallClockMs)
  // Rejects a 30th of February, which would roll over, and the year 1, which Outlook writes for no date at
  // all.
  const isReal =
    date.getUTCFullYear() === year && date.getUTCMonth() === month - 1 && date.getUTCDate() === day
  if (!isReal || minute > 59 || second > 59) return null
  const zone = match[8]
  if (zone) return wallClockMs - offsetMs(zone)
  return zonedWallClockToUtc(year, month, day, hour, minute, timezone).getTime() + second * SECOND_MS + ms
}

const offsetMs = (zone: string): number => {
  if (/z/i.test(zone)) return 0
  const minutes = Number(zone.slice(1, 3)) * 60 + Number(zone.slice(-2))
  return (zone.startsWith('-') ? -minutes : minutes) * 60 * SECOND_MS
}

export type LocalDay = Readonly<{
  /** A date such as "2024-05-01". */
  date: string
  /** A clock time such as "09:30:00". */
  clock: string
  midnight: boolean
}>

export const localDay = (instant: Date, timezone: string): LocalDay => {
  const { year, month, day, hour, minute, second } = zonedParts(instant, timezone)
  return {
    date: isoDate(year, month, day),
    clock: [hour, minute, second].map(pad).join(':'),
    midnight: hour + minute + second + instant.getUTCMilliseconds() === 0,
  }
}

const pad = (value: number): string => String(value).padStart(2, '0')

const isoDate = (year: number, month: number, day: number): string =>
  `${String(year).padStart(4, '0')}-${pad(month)}-${pad(day)}`

type EventSpan = Pick<CalendarEvent, 'allDay' | 'startTime'> & Readonly<{ endTime?: string | null }>

/**
 * Returns a function that checks whether an event belongs to a fetched period: an answer that lacks one of
 * them deletes it from the cache. A timed event belongs where it starts, an all-day event to every period
 * with one of its days.
 */
export const inFetchWindow = ({ start, end, timezone }: CalendarWindow): ((event: EventSpan) => boolean) => {
  const [startMs, endMs] = [calendarTimeMs(start, timezone), calendarTimeMs(end, timezone)]
  if (startMs === null || endMs === null) return () => false
  const firstDay = firstDayFrom(new Date(startMs), timezone)
  // A period that ends at midnight has nothing of the day that begins then.
  const lastDay = localDay(new Date(endMs - 1), timezone).date

  return ({ allDay, startTime, endTime }) => {
    if (!allDay) {
      const timeMs = calendarTimeMs(startTime, timezone)
      return timeMs !== null && startMs <= timeMs && timeMs <= endMs
    }
    const [startDate, endDate] = [startTime.slice(0, 10), (endTime ?? '').slice(0, 10)]
    return endDate > startDate
      ? startDate <= lastDay && endDate > firstDay
      : firstDay <= startDate && startDate <= lastDay
  }
}

/**
 * Finds the first whole day. Where a clock change skips midnight, it can begin while the clock still shows
 * the evening before.
 */
const firstDayFrom = (start: Date, timezone: string): string => {
  const { date, midnight } = localDay(start, timezone)
  if (midnight) return date
  const next = zonedWeekDay(start, timezone, 1)
  return next.dateUtc <= start ? isoDate(next.year, next.month, next.day) : date
}
