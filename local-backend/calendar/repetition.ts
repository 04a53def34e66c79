// Reads, writes and changes the rules by which events repeat. They are applied in the event's own clock time,
// so that a meeting stays at nine when the clocks change.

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

/** The rule of a series that has only a list of dates. */
export const FIRST_DATE_ALONE = 'FREQ=DAILY;COUNT=1'

/**
 * The longest search for a next date, in days: from a leap day to the next one on the same weekday, across a
 * century year without one.
 */
const MOST_STEPS = 40 * 366

/** Writes a rule as text. `start` is the clock time at which the series begins. */
export const writeRule = (
  { frequency, interval, weekdays = [], index, count, until }: RecurrenceRule,
  start: string,
): string => {
  const ordinal = INDEXES.find(([name]) => name === index)?.[1] ?? ''
  const parts = [
    `FREQ=${frequency.toUpperCase()}`,
    `INTERVAL=${interval}`,
    // A yearly rule needs its month: "the last Friday" would otherwise be that of the year.
    frequency === 'yearly' && ordinal && `BYMONTH=${Number(start.slice(5, 7))}`,
    weekdays.length > 0 && `BYDAY=${weekdays.map(day => `${ordinal}${day}`)}`,
    count ? `COUNT=${count}` : until && `UNTIL=${until.replaceAll('-', '')}T235959`,
  ]
  return ICAL.Recur.fromString(parts.filter(Boolean).join(';')).toString()
}

const frequencyOf = ({ freq }: Pick<ICAL.Recur, 'freq'>): RecurrenceFrequency | undefined =>
  FREQUENCIES.find(name => name === freq.toLowerCase())

/** Reads a rule. Undefined when the calendar's records cannot express it. */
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

/** Yields the clock times at which the dates of a series begin. Most series never end. */
export function* startsOf(rule: string, start: string): Generator<string> {
  const iterator = ICAL.Recur.fromString(rule).iterator(ICAL.Time.fromDateTimeString(start))
  for (let next = iterator.next(); next; next = iterator.next()) yield next.toString()
}

/** Ends a rule before this date. */
export const endRuleBefore = (rule: string, start: string): string => {
  const ended = ICAL.Recur.fromString(rule)
  ended.count = null
  ended.until = ICAL.Time.fromDateTimeString(
    String(Temporal.PlainDateTime.from(start).subtract({ seconds: 1 })),
  )
  return ended.toString()
}

/** Returns the rule for the dates that remain after the first ones. */
export const skipDates = (rule: string, dates: number): string => {
  const rest = ICAL.Recur.fromString(rule)
  if (rest.count) rest.count -= dates
  return rest.toString()
}

/** Moves the weekdays and the end of a rule along when the whole series moves. */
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

/** Returns the weekday of a month, such as "2TU" for the second Tuesday. A fifth one counts as the last. */
const ordinalWeekdayOf = ({ day, dayOfWeek }: Temporal.PlainDateTime): string => {
  const ordinal = Math.ceil(day / 7)
  return `${ordinal > 4 ? -1 : ordinal}${WEEKDAY_CODES[dayOfWeek - 1]}`
}

/** Converts a rule for a calendar file, where its end is an instant, or a day for all-day events. */
export const ruleForFile = (rule: string, timeZone: string, isAllDay: boolean): string =>
  convertEnd(rule, end =>
    isAllDay ? end.slice(0, 10) : calendarTimeInstant(end, timeZone).replace(/\.\d+/, ''),
  )

/**
 * Reads the rule of a calendar file. Undefined for one that is invalid or gives many dates a day: only the
 * first date is then used.
 */
export const ruleFromFile = (rule: string, timeZone: string, start: string): string | undefined => {
  const read = convertEnd(rule, end => {
    if (end.length === 10) return `${end}T23:59:59`
    return end.endsWith('Z') ? zonedWallClockISO(new Date(end), timeZone) : end
  })
  try {
    startsOf(read, start).next()
    if (!givesDates(read, start)) return undefined
  } catch {
    return undefined
  }
  return frequencyOf(ICAL.Recur.fromString(read)) && read
}

/** Whether a rule ever gives a date. For the 30th of February the iterator would search for ever. */
const givesDates = (rule: string, start: string): boolean => {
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

const convertEnd = (rule: string, convert: (end: string) => string): string => {
  const converted = ICAL.Recur.fromString(rule)
  if (converted.until) {
    const end = convert(converted.until.toString())
    converted.until = end.includes('T') ? ICAL.Time.fromDateTimeString(end) : ICAL.Time.fromDateString(end)
  }
  return converted.toString()
}
