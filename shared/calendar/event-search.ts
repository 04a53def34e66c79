// The search for events: the same for the device, for the accounts' calendars and for what is merged with
// the server's hits.

import { isRecord } from '#shared/outside-values.ts'
import { filledText } from '#shared/read-fields.ts'
import { simplifyLetters, stripAccents } from '#shared/text/plain-letters.ts'
import type {
  CalendarEvent,
  CalendarSearchParams,
  CalendarSearchScope,
} from '#shared/types/calendar-event.ts'
import { calendarEventKey, primaryCalendarAlias } from './event-identity.ts'
import { calendarTimeMs, localDay } from './event-time.ts'
import { writtenTitle } from './event-title.ts'
import { isValidTimeZone } from './zoned-time.ts'

const DAY_MS = 24 * 60 * 60 * 1000
const LONGEST_QUERY = 256
const LONGEST_ZONE = 128
const MOST_SCOPES = 100
const LONGEST_RANGE_MS = 366 * DAY_MS

/**
 * Tests the shape only, not whether the day exists. With this fixed width, comparing two dates as
 * texts gives their order in time.
 */
const DATE = /^\d{4}-\d\d-\d\d$/

export const calendarSearchTerms = (query: string): readonly string[] =>
  query.toLowerCase().split(/\s+/).filter(Boolean)

/**
 * Returns the text in which a search looks. The database stores it beside each event, to narrow a search
 * down before the events are read.
 */
export const calendarSearchText = (event: CalendarEvent): string => {
  const { title, description, location, organizerName, organizerEmail, attendees = [] } = event
  const people = attendees.flatMap(({ name, email }) => [name, email])
  // Search terms contain no white space, so the line break keeps a term from matching across the
  // end of one field and the beginning of the next.
  const text = [writtenTitle(title), description, location, organizerName, organizerEmail, ...people]
    .filter(Boolean)
    .join('\n')
    .toLowerCase()
  // The text a second time without accents, as many people type it.
  return [...new Set([text, stripAccents(text)])].join('\n')
}

/** Checks a request from a page, which can hold anything. */
export const isValidCalendarSearchParams = (value: unknown): value is CalendarSearchParams => {
  if (!isRecord(value)) return false
  const { query, timezone, start, end, scopes } = value
  if (typeof query !== 'string' || !query.trim() || query.length > LONGEST_QUERY) return false
  if (typeof timezone !== 'string' || timezone.length > LONGEST_ZONE || !isValidTimeZone(timezone))
    return false
  // An empty list passes, and the filter then finds nothing, as no scope covers any event.
  if (!Array.isArray(scopes) || scopes.length > MOST_SCOPES || !scopes.every(isScope)) return false
  const [startMs, endMs] = [instantMs(start), instantMs(end)]
  return startMs !== null && endMs !== null && endMs > startMs && endMs - startMs <= LONGEST_RANGE_MS
}

const isScope = (value: unknown): boolean =>
  isRecord(value) && Boolean(filledText(value.accountId) && filledText(value.calendarId))

/**
 * Demands "Z" or an offset at the end, so that the text names one instant whatever the zone of the
 * search.
 */
const instantMs = (value: unknown): number | null =>
  typeof value === 'string' && /(?:Z|[+-]\d\d:\d\d)$/.test(value) ? calendarTimeMs(value, 'UTC') : null

export const filterCalendarSearchEvents = (
  events: readonly CalendarEvent[],
  { query, start, end, timezone, scopes }: CalendarSearchParams,
): CalendarEvent[] => {
  const [startMs, endMs] = [calendarTimeMs(start, timezone), calendarTimeMs(end, timezone)]
  const terms = calendarSearchTerms(query)
  // Without terms, `every` below would be true for each event and the search would return the
  // whole range.
  if (startMs === null || endMs === null || endMs <= startMs || terms.length === 0) return []

  // Whole days are compared as dates in the zone of the search. A range that ends at 22:00 UTC on
  // May 11 ends at midnight of May 12 in Berlin, so `lastDay` is May 12 but does not belong to the
  // range.
  const firstDay = localDay(new Date(startMs), timezone).date
  const { date: lastDay, midnight: endsAtMidnight } = localDay(new Date(endMs), timezone)

  // The end date of an all-day event is the day after its last one. An event from May 4 to May 5
  // therefore misses a range whose first day is May 5.
  const hasDayInRange = ({ startTime, endTime }: CalendarEvent): boolean => {
    const [startDate, endDate] = [startTime.slice(0, 10), endTime.slice(0, 10)]
    if (!DATE.test(startDate) || !DATE.test(endDate) || endDate <= startDate) return false
    return (startDate < lastDay || (startDate === lastDay && !endsAtMidnight)) && endDate > firstDay
  }
  // An event that ends exactly at the start of the range is outside. A moment there is inside,
  // which is why equal times need a comparison of their own.
  const hasTimeInRange = ({ startTime, endTime }: CalendarEvent): boolean => {
    const [from, to] = [calendarTimeMs(startTime, timezone), calendarTimeMs(endTime, timezone)]
    if (from === null || to === null || to < from) return false
    return from < endMs && (from === to ? from >= startMs : to > startMs)
  }

  const hits = events.filter(event => {
    if (event.status === 'cancelled' || !scopes.some(scope => covers(scope, event))) return false
    if (!(event.allDay ? hasDayInRange(event) : hasTimeInRange(event))) return false
    const text = calendarSearchText(event)
    // The text holds its words with and without accents, so "spiewu" and "śpiewu" both find
    // "śpiewu". The simplified term helps in the other direction: "алёна" finds a title that says
    // "Алена".
    return terms.every(term => text.includes(term) || text.includes(simplifyLetters(term)))
  })
  return sortCalendarSearchEvents(hits, timezone)
}

/**
 * An event can name its main calendar by the provider's alias while the scope has the real id. The
 * alias counts only for a scope marked as primary and of the same provider; otherwise a search in
 * another calendar would return the events of the main one.
 */
const covers = (scope: CalendarSearchScope, { accountId, calendarId, source }: CalendarEvent): boolean => {
  if (scope.accountId !== accountId || calendarId === undefined) return false
  if (scope.calendarId === calendarId) return true
  return scope.isPrimary === true && scope.platform === source && primaryCalendarAlias(source) === calendarId
}

/** Sorts by start. An event whose start cannot be read comes last. */
export const sortCalendarSearchEvents = (
  events: readonly CalendarEvent[],
  timezone: string,
): CalendarEvent[] => {
  // Computes time and key once for each event, not again in every comparison. An all-day start is
  // cut to its date and so read as midnight in `timezone`.
  const keyed = events.map(event => ({
    event,
    startMs: calendarTimeMs(event.allDay ? event.startTime.slice(0, 10) : event.startTime, timezone),
    key: calendarEventKey(event),
  }))
  return keyed
    .sort((a, b) => {
      // Two unreadable starts are both null and are also ordered by key here, so at most one of
      // them is null in the next line.
      if (a.startMs === b.startMs) return a.key.localeCompare(b.key)
      if (a.startMs === null || b.startMs === null) return a.startMs === null ? 1 : -1
      return a.startMs - b.startMs
    })
    .map(({ event }) => event)
}
