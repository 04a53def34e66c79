// What is asked of both the device and the server. Nothing is asked when a bound is broken.

import { isValidCalendarSearchParams } from '#shared/calendar/event-search.ts'
import type { CalendarSearchParams, CalendarSearchScope } from '#shared/types/calendar-event.ts'
import { addDays, dayOf, dayStart, isCalendarDay } from '../days.ts'

/** Together they have to stay within the longest range that can be searched, which is 366 days. */
const DEFAULT_SEARCH_PAST_DAYS = 180
const DEFAULT_SEARCH_FUTURE_DAYS = 180

export type DayRange = Readonly<{ from: string; through: string }>

/** Both days belong to the range. */
export const buildCalendarSearchParams = (
  query: string,
  { from, through }: DayRange,
  timezone: string,
  scopes: readonly CalendarSearchScope[],
): CalendarSearchParams | null => {
  if (scopes.length === 0 || ![from, through].every(isCalendarDay) || through < from) return null
  const search = {
    query,
    start: dayStart(from, timezone).toISOString(),
    end: dayStart(addDays(through, 1), timezone).toISOString(),
    timezone,
    scopes: scopes.map(scope => ({ ...scope })),
  }
  return isValidCalendarSearchParams(search) ? { ...search, query: query.trim() } : null
}

export const defaultCalendarSearchRange = (timezone: string, now = new Date()): DayRange => {
  const today = dayOf(now, timezone)
  return {
    from: addDays(today, -DEFAULT_SEARCH_PAST_DAYS),
    through: addDays(today, DEFAULT_SEARCH_FUTURE_DAYS),
  }
}
