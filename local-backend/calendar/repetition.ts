// The rules by which events repeat. They are read in the event's own clock time, so that a meeting stays at nine when the
// clocks change.

import ICAL from 'ical.js'
import { calendarTimeInstant } from '#shared/calendar/event-time.ts'
import { FREQUENCIES, WEEKDAY_CODES } from '#shared/calendar/recurrence.ts'
import { zonedWallClockISO } from '#shared/calendar/zoned-time.ts'
import type { RecurrenceFrequency, RecurrenceRule, WeekdayIndex } from '#shared/types/calendar-event.ts'

const INDEXES: readonly (readonly [WeekdayIndex, number])[] = [
  ['first', 1],
  ['second', 2],
  ['third', 3],
  ['fourth', 4],
  ['last', -1],
]

/** For a series that only lists its dates. */
export const FIRST_DATE_ALONE = 'FREQ=DAILY;COUNT=1'

/** The days between a leap day and the next one on the same weekday, over a century without one. */
const MOST_STEPS = 40 * 366

/** `start` is the clock time with which the series begins. */
export const writeRule = (
  { frequency, interval, weekdays = [], index, count, until }: RecurrenceRule,
  start: string,
): string => {
  const ordinal = INDEXES.find(([name]) => name === index)?.[1] ?? ''
  const parts = [
    `FREQ=${frequency.toUpperCase()}`,
    `INTERVAL=${interval}`,
    // The last Friday of a year's month, not of the year.
    frequency === 'yearly' && ordinal && `BYMONTH=${Number(start.slice(5, 7))}`,
    weekdays.length > 0 && `BYDAY=${weekdays.map(day => `${ordinal}${day}`)}`,
    count ? `COUNT=${count}` : until && `UNTIL=${until.replaceAll('-', '')}T235959`,
  ]
  return ICAL.Recur.fromString(parts.filter(Boolean).join(';')).toString()
}

const frequencyOf = ({ freq }: Pick<ICAL.Recur, 'freq'>): RecurrenceFrequency | undefined =>
  FREQUENCIES.find(name => name === freq.toLowerCase())

/** Nothing for a rule that the calendar's records have no form for. */
export const readRule = (text: string): RecurrenceRule | undefined => {
  if (text === FIRST_DATE_ALONE) return undefined
  const rule = ICAL.Recur.fromString(text)
  const { interval, count, until, parts } = rule
  const frequency = frequencyOf(rule)
  const { BYDAY: days = [], BYMONTH: _, ...others } = parts
  const [, ordinal = ''] = /^(-?\d*)/.exec(days[0] ?? '') ?? []
  const index = INDEXES.find(([, number]) => String(number) === ordinal)?.[0]
  if (!frequency || Object.keys(others).length > 0 || (ordinal && (!index || days.length > 1)))
    return undefined
  const weekdays = WEEKDAY_CODES.filter(day => days.some(text => text.endsWith(day)))
  return {
    frequency,
    interval,
    ...(weekdays.length > 0 && { weekdays }),
    ...(index && { index }),
    ...(count && { count }),
    ...(until && { until: until.toString().slice(0, 10) }),
  }
}

/** The clock times that the rule gives, without an end for most. */
export function* startsOf(rule: string, start: string): Generator<string> {
  const iterator = ICAL.Recur.fromString(rule).iterator(ICAL.Time.fromDateTimeString(start))
  for (let next = iterator.next(); next; next = iterator.next()) yield next.toString()
}

/** The rule of the dates before this one. */
export const endRuleBefore = (rule: string, start: string): string => {
  const ended = ICAL.Recur.fromString(rule)
  ended.count = null
  ended.until = ICAL.Time.fromDateTimeString(
    String(Temporal.PlainDateTime.from(start).subtract({ seconds: 1 })),
  )
  return ended.toString()
}

/** The rule of the dates that are left after the first ones. */
export const skipDates = (rule: string, dates: number): string => {
  const rest = ICAL.Recur.fromString(rule)
  if (rest.count) rest.count -= dates
  return rest.toString()
}

/** For a series that moves as a whole: its weekdays and its end go along. */
export const moveRule = (rule: string, from: string, to: string): string => {
  const [before, after] = [Temporal.PlainDateTime.from(from), Temporal.PlainDateTime.from(to)]
  const days = before.toPlainDate().until(after.toPlainDate()).days
  if (days === 0) return rule
  const moved = ICAL.Recur.fromString(rule)
  const { BYDAY: weekdays } = moved.parts
  if (weekdays)
    moved.parts.BYDAY = weekdays.map(text => {
      if (text.length > 2) return ordinalWeekdayOf(after)
      const position = WEEKDAY_CODES.findIndex(day => text.endsWith(day))
      return WEEKDAY_CODES.at((((position + days) % 7) + 7) % 7) ?? text
    })
  if (moved.parts.BYMONTH) moved.parts.BYMONTH = [after.month]
  if (moved.until)
    moved.until = ICAL.Time.fromDateTimeString(
      String(Temporal.PlainDateTime.from(moved.until.toString()).add({ days })),
    )
  return moved.toString()
}

/** Such as "2TU" for the second Tuesday. A fifth one is the last. */
const ordinalWeekdayOf = ({ day, dayOfWeek }: Temporal.PlainDateTime): string => {
  const ordinal = Math.ceil(day / 7)
  return `${ordinal > 4 ? -1 : ordinal}${WEEKDAY_CODES[dayOfWeek - 1]}`
}

/** In a calendar file the end is an instant; for whole days it is a day. */
export const ruleForFile = (rule: string, timeZone: string, isAllDay: boolean): string =>
  withEnd(rule, end =>
    isAllDay ? end.slice(0, 10) : calendarTimeInstant(end, timeZone).replace(/\.\d+/, ''),
  )

/** Nothing for a rule that no calendar can follow, or that gives many dates a day. The first one then stands alone. */
export const ruleFromFile = (rule: string, timeZone: string, start: string): string | undefined => {
  const read = withEnd(rule, end => {
    if (end.length === 10) return `${end}T23:59:59`
    return end.endsWith('Z') ? zonedWallClockISO(new Date(end), timeZone) : end
  })
  try {
    startsOf(read, start).next()
    if (!comesAgain(read, start)) return undefined
  } catch {
    return undefined
  }
  return frequencyOf(ICAL.Recur.fromString(read)) && read
}

/** False for the 30th of February: the iterator would look for it for ever, day by day or week by week. */
const comesAgain = (rule: string, start: string): boolean => {
  const read = ICAL.Recur.fromString(rule)
  const frequency = frequencyOf(read)
  if (frequency !== 'daily' && frequency !== 'weekly') return true
  const dates = read.iterator(ICAL.Time.fromDateTimeString(start))
  for (let step = 0; step < MOST_STEPS; step++) {
    if (frequency === 'daily') dates.next_day()
    else dates.next_week()
    if (dates.check_contracting_rules()) return true
  }
  return false
}

const withEnd = (rule: string, convert: (end: string) => string): string => {
  const converted = ICAL.Recur.fromString(rule)
  if (converted.until) {
    const end = convert(converted.until.toString())
    converted.until = end.includes('T') ? ICAL.Time.fromDateTimeString(end) : ICAL.Time.fromDateString(end)
  }
  return converted.toString()
}
