// A series can fall on other days in its own time zone: Monday morning in Tokyo is still Sunday in New York. The form speaks
// of the days that it shows, and the calendar of those of the series.

import type { QorcalAction } from '#shared/agent/calendar-action-file.ts'
import { calendarTimeMs } from '#shared/calendar/event-time.ts'
import { normalizeRule, WEEKDAY_CODES } from '#shared/calendar/recurrence.ts'
import type { RecurrenceRule } from '#shared/types/calendar-event.ts'
import { addDays, dayOf, daysBetween } from '../../days.ts'

/** One of its dates, by the clock of the form. */
export type SeriesDate = Pick<QorcalAction, 'startTime' | 'timeZone' | 'seriesTimeZone' | 'allDay'>

export const toShownDays = (rule: RecurrenceRule, date: SeriesDate): RecurrenceRule =>
  moveDays(rule, -daysAhead(date))

export const toSeriesDays = (rule: RecurrenceRule, date: SeriesDate): RecurrenceRule =>
  moveDays(rule, daysAhead(date))

export const isOnOtherDay = (date: SeriesDate): boolean => daysAhead(date) !== 0

/** Whole days are the same everywhere. */
const daysAhead = ({ startTime, timeZone, seriesTimeZone, allDay }: SeriesDate): number => {
  const startMs = startTime && timeZone ? calendarTimeMs(startTime, timeZone) : null
  if (!startTime || startMs === null || !seriesTimeZone || allDay) return 0
  return daysBetween(startTime.slice(0, 10), dayOf(new Date(startMs), seriesTimeZone))
}

/** The first Monday of a month stays: the day before it need not be the first Sunday. */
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
