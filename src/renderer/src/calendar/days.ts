// Arithmetic with days of the calendar, written as texts such as "2024-09-08", and the instants at which they begin
// and end in a time zone.

import { clamp } from '@vueuse/core'
import { localDay } from '#shared/calendar/event-time.ts'
import type { CalendarSettings } from './store/settings.ts'

/** A stretch of time that includes both ends. */
export type Span = Readonly<{ start: Date; end: Date }>

/** Whether the text is a day that exists, such as "2027-03-01". */
export const isCalendarDay = (text: string): boolean =>
  /^\d{4}-\d{2}-\d{2}$/.test(text) && (new Date(`${text}T00:00Z`).toJSON()?.startsWith(text) ?? false)

export const dayOf = (instant: Date, zone: string): string => localDay(instant, zone).date

/** `month` is 1 to 12. */
export const dayFrom = (year: number, month: number, dayOfMonth: number): string =>
  new Temporal.PlainDate(year, month, dayOfMonth).toString()

export const addDays = (day: string, days: number): string =>
  Temporal.PlainDate.from(day).add({ days }).toString()

export const daysBetween = (from: string, to: string): number => Temporal.PlainDate.from(from).until(to).days

export const firstOfMonth = (day: string): string => `${day.slice(0, 7)}-01`

export const addMonths = (day: string, months: number): string =>
  Temporal.PlainDate.from(day).add({ months }).toString()

/** The instant at which a day begins. Where a clock change skips midnight, that is the first time the clock shows. */
export const dayStart = (day: string, zone: string): Date =>
  new Date(Temporal.PlainDate.from(day).toZonedDateTime(zone).epochMilliseconds)

/** The instants from the start of the first day to the last millisecond of the last one. */
export const spanOfDays = (firstDay: string, days: number, zone: string): Span => ({
  start: dayStart(firstDay, zone),
  end: new Date(dayStart(addDays(firstDay, days), zone).getTime() - 1),
})

/**
 * The first day of the shown range that contains `day`: the start of its week, or the day itself when fewer than seven
 * days are shown.
 */
export const firstDayOfRange = (
  day: string,
  { daysShown, weekStart }: Pick<CalendarSettings, 'daysShown' | 'weekStart'>,
): string => (daysShown === 7 ? firstDayOfWeek(day, weekStart) : day)

export const firstDayOfWeek = (day: string, weekStart: CalendarSettings['weekStart']): string =>
  addDays(day, -((Temporal.PlainDate.from(day).dayOfWeek - weekStart + 7) % 7))

type RangeShape = Pick<CalendarSettings, 'daysShown' | 'weekStart' | 'hideWeekends'>

/**
 * The columns of the week that are shown. Only a whole week can hide its weekend, whose days lie at its ends whichever
 * day comes first.
 */
export const shownColumns = ({
  daysShown,
  weekStart,
  hideWeekends,
}: RangeShape): Readonly<{ first: number; count: number }> =>
  hideWeekends && daysShown === 7
    ? { first: weekStart === 0 ? 1 : 0, count: 5 }
    : { first: 0, count: daysShown }

export const nearestShownColumn = (column: number, shape: RangeShape): number => {
  const { first, count } = shownColumns(shape)
  return clamp(column, first, first + count - 1)
}
