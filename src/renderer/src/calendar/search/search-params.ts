// Builds the search request for the device and the server, or none when the input is invalid.

import { isValidCalendarSearchParams } from '#shared/calendar/event-search.ts'
import type { CalendarSearchParams, CalendarSearchScope } from '#shared/types/calendar-event.ts'
import { addDays, dayOf, dayStart, isCalendarDay } from '../days.ts'

/** Both together must stay within 366 days, the longest range that can be searched. */
const DEFAULT_SEARCH_PAST_DAYS = 180
const DEFAULT_SEARCH_FUTURE_DAYS = 180

export type DayRange = Readonly<{ from: string; through: string }>

/** The range includes both days. Null when the request would be invalid. */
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
