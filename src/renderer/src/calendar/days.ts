// Days of the calendar as texts such as "2024-09-08", and the instants between which they lie in a zone.

import { localDay } from '#shared/calendar/event-time.ts'
import { zonedDayStartUtc } from '#shared/calendar/zoned-time.ts'
import type { DaysShown, WeekStart } from './store/settings.ts'

/** Both ends belong to it. */
export type Span = Readonly<{ start: Date; end: Date }>

export const dayOf = (instant: Date, zone: string): string => localDay(instant, zone).date

export const addDays = (day: string, days: number): string =>
  Temporal.PlainDate.from(day).add({ days }).toString()

export const firstOfMonth = (day: string): string => `${day.slice(0, 7)}-01`

export const dayStart = (day: string, zone: string): Date => {
  const { year, month, day: dayOfMonth } = Temporal.PlainDate.from(day)
  return zonedDayStartUtc(year, month, dayOfMonth, zone)
}

/** Up to the last millisecond before the next day begins. */
export const spanOfDays = (firstDay: string, days: number, zone: string): Span => ({
  start: dayStart(firstDay, zone),
  end: new Date(dayStart(addDays(firstDay, days), zone).getTime() - 1),
})

/** The first day of the range that holds this one: of a whole week its first, of a shorter range the day itself. */
export const firstDayOfRange = (
  day: string,
  { daysShown, weekStart }: Readonly<{ daysShown: DaysShown; weekStart: WeekStart }>,
): string => (daysShown === 7 ? firstDayOfWeek(day, weekStart) : day)

export const firstDayOfWeek = (day: string, weekStart: WeekStart): string =>
  addDays(day, -((Temporal.PlainDate.from(day).dayOfWeek - weekStart + 7) % 7))
