// How the start and end of an event change when one of them is edited. All-day events start at midnight and end with
// the midnight that begins their last day.

import { toLatinDigits } from '#renderer/core/formats/digits.ts'
import { getDateTimeFormat } from '#renderer/core/i18n/i18n.ts'
import type { EditedEvent } from './card-state.ts'
import { parseTimeInput } from './time-input.ts'

export type TimeRange = Readonly<Pick<EditedEvent, 'startLocal' | 'endLocal' | 'allDay'>>
export type TimeRangeChange = Partial<TimeRange>

const NEW_EVENT_MINUTES = 30
const LIST_STEP_MINUTES = 30
const HALF_DAY_MINUTES = 12 * 60
/** An end before the start means the next day, unless the event would become longer than this. */
const LONGEST_NIGHT_MINUTES = 12 * 60

const MIDNIGHT = '00:00'
const MORNING = '09:00'

export const addMinutes = (clockTime: string, minutes: number): string =>
  Temporal.PlainDateTime.from(clockTime).add({ minutes }).toString({ smallestUnit: 'minute' })

export const minutesBetween = (from: string, to: string): number =>
  Temporal.PlainDateTime.from(from).until(to).total('minutes')

const dateOf = (clockTime: string): string => clockTime.slice(0, 10)
const clockOf = (clockTime: string): string => clockTime.slice(11, 16) || MIDNIGHT
export const laterOf = (one: string, other: string): string => (one > other ? one : other)

export const endAfterStart = (startLocal: string, endLocal: string): string =>
  endLocal > startLocal ? endLocal : addMinutes(startLocal, NEW_EVENT_MINUTES)

/** The end of an event that must end on the day on which it starts. */
export const endWithinStartDay = (startLocal: string, endLocal: string): string =>
  endAfterStart(startLocal, `${dateOf(startLocal)}T${clockOf(endLocal)}`)

/** Moves the start. The event keeps its length. */
export const moveStart = ({ startLocal, endLocal }: TimeRange, next: string): TimeRangeChange => ({
  startLocal: next,
  endLocal:
    startLocal && endLocal > startLocal
      ? addMinutes(next, minutesBetween(startLocal, endLocal))
      : addMinutes(next, NEW_EVENT_MINUTES),
})

export const moveEnd = ({ startLocal }: TimeRange, next: string): TimeRangeChange => {
  if (next > startLocal) return { endLocal: next }
  const nextDay = addMinutes(next, 24 * 60)
  const isNight = nextDay > startLocal && minutesBetween(startLocal, nextDay) <= LONGEST_NIGHT_MINUTES
  return { endLocal: isNight ? nextDay : endAfterStart(startLocal, next) }
}

export const moveStartDay = (range: TimeRange, day: string): TimeRangeChange =>
  range.allDay
    ? {
        startLocal: `${day}T${MIDNIGHT}`,
        endLocal: `${laterOf(dateOf(range.endLocal), day)}T${MIDNIGHT}`,
      }
    : moveStart(range, `${day}T${clockOf(range.startLocal)}`)

/** Moves the end to another day, but not before the day of the start. */
export const moveEndDay = ({ startLocal, endLocal, allDay }: TimeRange, day: string): TimeRangeChange => {
  const lastDay = laterOf(day, dateOf(startLocal))
  return {
    endLocal: allDay
      ? `${lastDay}T${MIDNIGHT}`
      : endAfterStart(startLocal, `${lastDay}T${clockOf(endLocal)}`),
  }
}

type Days = Readonly<{ multiDay: boolean }>

/** The day of the last minute: an evening until midnight does not reach the next day. */
const lastDayOf = ({ endLocal, allDay }: TimeRange): string =>
  dateOf(allDay ? endLocal : addMinutes(endLocal, -1))

/** `range` can already be all-day. */
export const toWholeDays = (range: TimeRange, { multiDay }: Days): TimeRange => {
  const firstDay = dateOf(range.startLocal)
  const lastDay = multiDay ? laterOf(lastDayOf(range), firstDay) : firstDay
  return { allDay: true, startLocal: `${firstDay}T${MIDNIGHT}`, endLocal: `${lastDay}T${MIDNIGHT}` }
}

/** `before` is the range before the event became all-day. */
export const toClockTimes = (range: TimeRange, before: TimeRange | null, { multiDay }: Days): TimeRange => {
  const day = dateOf(range.startLocal)
  const startLocal = before?.startLocal.startsWith(day) ? before.startLocal : `${day}T${MORNING}`
  const endLocal = before?.endLocal ?? ''
  // The user may have moved the event to earlier days meanwhile.
  const isInRange = before && endLocal > startLocal && lastDayOf(before) <= dateOf(range.endLocal)
  const isKept = endLocal.startsWith(day) || (multiDay && isInRange)
  return { allDay: false, startLocal, endLocal: endAfterStart(startLocal, isKept ? endLocal : '') }
}

const listTimes = (first: string, count: number): readonly string[] =>
  Array.from({ length: count }, (_, index) => addMinutes(first, index * LIST_STEP_MINUTES))

const listTimesOfDay = (day: string): readonly string[] =>
  listTimes(`${day}T${MIDNIGHT}`, (24 * 60) / LIST_STEP_MINUTES)

export const listStartTimes = ({ startLocal }: Pick<TimeRange, 'startLocal'>): readonly string[] =>
  listTimesOfDay(dateOf(startLocal))

/** The times after the start, past midnight if necessary. If the event ends on a later day, all times of that day. */
export const listEndTimes = ({ startLocal, endLocal }: TimeRange): readonly string[] =>
  dateOf(endLocal) > dateOf(startLocal) && minutesBetween(startLocal, endLocal) > LONGEST_NIGHT_MINUTES
    ? listTimesOfDay(dateOf(endLocal))
    : listTimes(addMinutes(startLocal, LIST_STEP_MINUTES), LONGEST_NIGHT_MINUTES / LIST_STEP_MINUTES)

/** Formats a time as usual in the language, if the field could read that again; otherwise as "14:05". */
export const formatClockTime = (clockTime: string, locale: string): string => {
  const format = getDateTimeFormat(locale, { hour: 'numeric', minute: '2-digit', timeZone: 'UTC' })
  const write = (time: string): string => format.format(new Date(`${time}Z`))
  // One time decides for all, or a list would mix two formats.
  const [morning, afternoon] = ['2025-03-10T02:05', '2025-03-10T14:05'] as const
  const isReadable = readClockTime(write(afternoon), morning, locale) === afternoon
  return isReadable ? write(clockTime) : clockOf(clockTime)
}

/** Reads what was typed into a field that shows its times in this language. */
export const readClockTime = (text: string, previous: string, locale: string): string | null => {
  const { hour12 } = getDateTimeFormat(locale, { hour: 'numeric' }).resolvedOptions()
  return parseTimeInput(toColonForm(text), previous, hour12 ? 12 : 24)
}

/**
 * Reads the end of an event. Without "AM" or "PM", an end that would not come after the start means the other half of
 * the day: "5" after 9:00 AM is 5:00 PM, and "1" after 10:00 PM is the next morning.
 */
export const readEndTime = (
  text: string,
  { startLocal, endLocal }: Omit<TimeRange, 'allDay'>,
  locale: string,
): string | null => {
  const typed = readClockTime(text, endLocal, locale)
  if (!typed || typed > startLocal) return typed
  const inOtherHalf = readClockTime(text, addMinutes(endLocal, HALF_DAY_MINUTES), locale)
  const saysWhichHalf = inOtherHalf && clockOf(inOtherHalf) === clockOf(typed)
  return saysWhichHalf ? typed : addMinutes(typed, HALF_DAY_MINUTES)
}

/**
 * Rewrites "15.30", "15h30", "15時30分" and "1530" with a colon, and "3 p.m." as "3 pm", so that minutes and half of the
 * day are not lost.
 */
const toColonForm = (text: string): string =>
  toLatinDigits(text.toLowerCase())
    .replace(/([ap])\.\s?m(?![a-z])/, '$1m')
    .replace(/(\d)\s?[時时点點시]\s?[半반]/, '$1:30')
    .replace(/(\d)\s?[時时点點시]\s?(\d)\s?[分분]/, '$1:0$2')
    .replace(/(?<!\d)(\d{1,2})\s?(?:[.h時时点點시]|uhr)?\s?(\d\d)(?!\d)/, '$1:$2')

export const formatDay = (clockTime: string, locale: string): string =>
  getDateTimeFormat(locale, {
    weekday: 'short',
    month: 'short',
    day: 'numeric',
    year: 'numeric',
    timeZone: 'UTC',
  }).format(new Date(`${dateOf(clockTime)}T00:00Z`))
