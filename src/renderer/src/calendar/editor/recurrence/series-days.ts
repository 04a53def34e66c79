// Converts weekdays between the form and the series. Monday morning in Tokyo is still Sunday in New York: the form
// uses the days that it shows, the calendar those in the series' own zone.

import type { QorcalAction } from '#shared/agent/calendar-action-file.ts'
import { calendarTimeMs } from '#shared/calendar/event-time.ts'
import { normalizeRule, WEEKDAY_CODES } from '#shared/calendar/recurrence.ts'
import type { RecurrenceRule } from '#shared/types/calendar-event.ts'
import { addDays, dayOf, daysBetween } from '../../days.ts'

/** One occurrence of the series, in the time zone of the form. */
export type SeriesDate = Pick<QorcalAction, 'startTime' | 'timeZone' | 'seriesTimeZone' | 'allDay'>

export const toShownDays = (rule: RecurrenceRule, date: SeriesDate): RecurrenceRule =>
  moveDays(rule, -daysAhead(date))

export const toSeriesDays = (rule: RecurrenceRule, date: SeriesDate): RecurrenceRule =>
  moveDays(rule, daysAhead(date))

export const isOnOtherDay = (date: SeriesDate): boolean => daysAhead(date) !== 0

/**
 * How many days the series' zone is ahead of the form. Always 0 for all-day events, which have the same date in every
 * zone.
 */
const daysAhead = ({ startTime, timeZone, seriesTimeZone, allDay }: SeriesDate): number => {
  const startMs = startTime && timeZone ? calendarTimeMs(startTime, timeZone) : null
  if (!startTime || startMs === null || !seriesTimeZone || allDay) return 0
  return daysBetween(startTime.slice(0, 10), dayOf(new Date(startMs), seriesTimeZone))
}

/**
 * Shifts the weekdays of a rule. "The first Monday of a month" stays: the day before it need not be the first Sunday.
 */
const moveDays = (rule: RecurrenceRule, days: number): RecurrenceRule => {
  if (days === 0) return rule
  const { frequency, weekdays, until } = rule
  return normalizeRule({
    ...rule,
    ...(frequency === 'weekly' && {
      weekdays: weekdays?.map(code => WEEKDAY_CODES.at((WEEKDAY_CODES.indexOf(code) + days) % 7)),
    }),
    until: until && addDays(until.slice(0, 10), days),
  })
}
