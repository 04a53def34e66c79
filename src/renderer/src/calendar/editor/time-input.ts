// Reads times as people and assistants write them, and returns local times such as "2024-05-06T09:30".

import { toLatinDigits } from '#renderer/core/formats/digits.ts'
import { calendarTimeMs } from '#shared/calendar/event-time.ts'
import { zonedWallClockISO } from '#shared/calendar/zoned-time.ts'

export const WALL_CLOCK_LENGTH = 'YYYY-MM-DDTHH:MM'.length

/** A time without an offset is already local, whatever the zone. Empty when the text is no time. */
export const qorcalWallClockInput = (written: string, zone: string): string => {
  // Some assistants write "9:00" or "3:00 PM".
  const value = written.replace(/(?<=^[\d-]{10}[T ])(?=\d:)/, '0')
  const [, date, clock] = /^(\d{4}-\d\d-\d\d)[T ](\d\d:\d\d)/.exec(value) ?? []
  if (!date || !clock) return ''
  const wallClock = `${date}T${clock}`
  if (!/(?:Z|[+-]\d\d:?\d\d)$/i.test(value))
    return parseTimeInput(value.slice(date.length), wallClock, 24) ?? wallClock
  const timeMs = calendarTimeMs(value, zone)
  return timeMs === null ? '' : zonedWallClockISO(new Date(timeMs), zone).slice(0, WALL_CLOCK_LENGTH)
}

/** "AM" and "PM" in every language of the application that uses them. */
const MORNING = /上午|午前|오전|ص|לפנה|(?<![a-z])(?:am|pg)(?![a-z])/
const AFTERNOON = /下午|午後|오후|م|אחה|(?<![a-z])(?:pm|ptg)(?![a-z])/
const NOON = 12

/**
 * Reads the time that a user has typed, on the day of `previous`. On a 12-hour clock, "3" stays in the same half of
 * the day as `previous`. Null when the text is no time.
 */
export const parseTimeInput = (text: string, previous: string, clockHours: 12 | 24 = 12): string | null => {
  const [date] = /^\d{4}-\d\d-\d\d/.exec(previous) ?? []
  if (!date) throw new Error(`calendar-datetime: unparseable wall-clock "${previous}"`)
  const typed = toLatinDigits(text.trim().toLowerCase())
  const [, hourText, minuteText = '00'] = /(\d{1,2})(?::(\d\d)(?!\d))?/.exec(typed) ?? []
  const hour = hourText && toHourOfDay(Number(hourText), typed, clockHours === 12 ? previous : null)
  if (typeof hour !== 'number' || Number(minuteText) > 59) return null
  return `${date}T${String(hour).padStart(2, '0')}:${minuteText}`
}

const toHourOfDay = (hour: number, typed: string, previous: string | null): number | null => {
  const isMorning = MORNING.test(typed)
  if (isMorning || AFTERNOON.test(typed)) {
    if (hour < 1 || hour > NOON) return null
    return (hour % NOON) + (isMorning ? 0 : NOON)
  }
  if (previous === null || hour === 0 || hour > NOON) return hour < 24 ? hour : null
  return (hour % NOON) + (Number(previous.slice(11, 13)) >= NOON ? NOON : 0)
}

/** Returns only the date, without the time. A text that does not start with a date stays as it is. */
export const addDaysToDate = (date: string, days: number): string => {
  const [, year, month, day] = /^(\d{4})-(\d\d)-(\d\d)/.exec(date) ?? []
  if (!day) return date
  return new Date(Date.UTC(Number(year), Number(month) - 1, Number(day) + days)).toISOString().slice(0, 10)
}
