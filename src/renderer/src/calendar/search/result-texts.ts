// The texts of the search results and the notices about them.

import { getDateTimeFormat } from '#renderer/core/i18n/i18n.ts'
import { calendarTimeMs, namesZone } from '#shared/calendar/event-time.ts'
import type { CalendarEvent, CalendarSearchResult } from '#shared/types/calendar-event.ts'
import { isCalendarDay } from '../days.ts'
import type { CalendarSearchState } from './search-state.ts'

const SEPARATOR = ' · '

type ResultTime = Pick<CalendarEvent, 'startTime' | 'allDay'>

/** The time of a result. All-day events have the same date in every zone. */
export const searchResultWhen = (
  { startTime, allDay }: ResultTime,
  locale: string,
  timezone: string,
  allDayLabel: string,
): string => {
  if (allDay) return [formatDay(startTime.slice(0, 10), locale), allDayLabel].join(SEPARATOR)
  const startMs = calendarTimeMs(startTime, timezone)
  if (startMs === null) return startTime
  return getDateTimeFormat(locale, { dateStyle: 'medium', timeStyle: 'short', timeZone: timezone }).format(
    startMs,
  )
}

/**
 * Formats the date of a stored time. The device stores times as they arrived: as an instant, a local time or a day.
 */
export const searchSavedDay = (value: string, locale: string, timezone: string): string => {
  const instantMs = namesZone(value) ? calendarTimeMs(value, timezone) : null
  return instantMs === null
    ? formatDay(value.slice(0, 10), locale)
    : getDateTimeFormat(locale, { dateStyle: 'medium', timeZone: timezone }).format(instantMs)
}

const formatDay = (day: string, locale: string): string =>
  isCalendarDay(day)
    ? getDateTimeFormat(locale, { dateStyle: 'medium', timeZone: 'UTC' }).format(new Date(day))
    : day

/** Joins the parts without repetition: a main calendar often has the same name as its account. */
export const searchResultSource = (parts: readonly (string | undefined)[]): string =>
  [...new Set(parts.filter(Boolean))].join(SEPARATOR)

export const searchCoverageNotices = (
  result: CalendarSearchResult | null,
): Readonly<{ partial: boolean; cached: boolean }> => {
  if (!result || result.readCoverage.complete) return { partial: false, cached: false }
  const cached = result.readCoverage.issues.map(({ reason }) => reason === 'cached_projection')
  return { partial: cached.length === 0 || cached.includes(false), cached: cached.includes(true) }
}

type Notice =
  | `deviceFallback${'' | 'NoHits'}`
  | `device${'' | 'NoHits'}${'Searching' | 'Idle'}`
  | 'partial'
  | 'cached'
  | 'deviceMixed'
  | 'noHits'
  | 'noPartialHits'

/**
 * Notices about where the results come from and what is missing, in the order in which they are read. The names are
 * parts of message keys.
 */
export const searchNotices = ({
  view,
  serverStatus,
}: Pick<CalendarSearchState, 'view' | 'serverStatus'>): readonly Notice[] => {
  if (!view) return []
  const noHits = view.hits.length === 0 ? 'NoHits' : ''
  if (view.phase === 'device_fallback') return [`deviceFallback${noHits}`]
  if (view.phase === 'device') {
    const isSearching = serverStatus === 'scheduled' || serverStatus === 'pending'
    return [`device${noHits}${isSearching ? 'Searching' : 'Idle'}`]
  }
  const { partial, cached } = searchCoverageNotices(view.response)
  const notices: readonly (Notice | false)[] = [
    partial && 'partial',
    cached && 'cached',
    view.hits.some(({ origin }) => origin === 'device') && 'deviceMixed',
    noHits !== '' && (partial ? 'noPartialHits' : 'noHits'),
  ]
  return notices.filter(notice => notice !== false)
}
