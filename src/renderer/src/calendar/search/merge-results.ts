// Merges the events found by the server and by the device. The server's results are more accurate, so those of the
// device are used only for calendars that the server could not read.

import { isSubscribedCalendarSource } from '#shared/calendar/constants.ts'
import { calendarEventKey, primaryCalendarAlias } from '#shared/calendar/event-identity.ts'
import { sortCalendarSearchEvents } from '#shared/calendar/event-search.ts'
import { isImapAccountId } from '#shared/mail/account-ids.ts'
import type {
  CalendarEvent,
  CalendarReadIssue,
  CalendarSearchResult,
  CalendarSearchScope,
} from '#shared/types/calendar-event.ts'

export type CalendarSearchHit = Readonly<{
  event: CalendarEvent
  /** Unique in the list of results. */
  key: string
  origin: 'server' | 'device'
}>

/** All ids that an account's primary calendar goes by, keyed by account. */
export type PrimaryIds = ReadonlyMap<string, ReadonlySet<string>>

type Target = Pick<CalendarEvent, 'accountId' | 'calendarId'> & Readonly<{ source: string | undefined }>

export const primaryIds = (scopes: readonly CalendarSearchScope[]): PrimaryIds => {
  const ids = new Map<string, Set<string>>()
  for (const { accountId, calendarId, platform } of scopes.filter(({ isPrimary }) => isPrimary)) {
    const alias = platform && primaryCalendarAlias(platform)
    const known = ids.get(accountId) ?? []
    ids.set(accountId, new Set([...known, calendarId, ...(alias ? [alias] : [])]))
  }
  return ids
}

/** Whether a calendar is affected by something that the server could not read. */
export const issueCovers = (
  { provider, accountId, calendarId }: CalendarReadIssue,
  target: Target,
  primaries: PrimaryIds,
): boolean => {
  if (accountId) {
    if (accountId !== target.accountId) return false
    if (!calendarId || calendarId === target.calendarId) return true
    const primary = primaries.get(accountId)
    return Boolean(target.calendarId && primary?.has(calendarId) && primary.has(target.calendarId))
  }
  if (calendarId) return calendarId === target.calendarId
  if (provider === 'google' || provider === 'outlook') return target.source === provider
  // The device reads these calendars itself, so the server's issues do not affect them.
  if (isImapAccountId(target.accountId)) return false
  if (provider === 'sources') return isSubscribedCalendarSource(target.source ?? '')
  return provider === 'cloud' || provider === 'unknown'
}

/**
 * Issues that do not make a calendar unread: a copy of it was read. An event with an unreadable date names no account,
 * so one such event would otherwise discard a good answer.
 */
const HARMLESS_REASONS: readonly string[] = ['cached_projection', 'event_date_unreadable']

const isUnread = (issues: readonly CalendarReadIssue[], target: Target, primaries: PrimaryIds): boolean =>
  issues.some(issue => !HARMLESS_REASONS.includes(issue.reason) && issueCovers(issue, target, primaries))

/** Whether the server has read every calendar. If not, a new search may find more. */
export const hasReadAll = ({ readCoverage }: CalendarSearchResult): boolean =>
  readCoverage.issues.every(({ reason }) => HARMLESS_REASONS.includes(reason))

/**
 * Identifies an event. For an event of the primary calendar, the key is the same whichever of the calendar's ids the
 * event has.
 */
const calendarSearchHitKey = (
  event: CalendarEvent,
  scopes: readonly CalendarSearchScope[],
  primaries: PrimaryIds,
): string => {
  const { accountId = '', calendarId = '' } = event
  if (!primaries.get(accountId)?.has(calendarId)) return calendarEventKey(event)
  const primary = scopes.find(scope => scope.isPrimary && scope.accountId === accountId)
  return calendarEventKey(primary ? { ...event, calendarId: primary.calendarId } : event)
}

type Keyed = ReadonlyMap<string, CalendarEvent>

const byKey = (events: readonly CalendarEvent[], scopes: readonly CalendarSearchScope[]): Keyed => {
  const primaries = primaryIds(scopes)
  return new Map(events.map(event => [calendarSearchHitKey(event, scopes, primaries), event]))
}

const toHits = (keyed: Keyed, origin: CalendarSearchHit['origin']): readonly CalendarSearchHit[] =>
  [...keyed].map(([key, event]) => ({ event, key, origin }))

/** The results of the device alone, before the server has answered. The events are already sorted. */
export const deviceOnlyHits = (
  events: readonly CalendarEvent[],
  scopes: readonly CalendarSearchScope[],
): readonly CalendarSearchHit[] => toHits(byKey(events, scopes), 'device')

export type MergedSearch = Readonly<{
  hits: readonly CalendarSearchHit[]
  /** The server could not read any of the calendars. */
  serverReadNothing: boolean
  serverOnlyCount: number
  deviceOnlyCount: number
}>

export const mergeCalendarSearch = (
  server: CalendarSearchResult,
  local: readonly CalendarEvent[],
  scopes: readonly CalendarSearchScope[],
  timezone: string,
): MergedSearch => {
  const primaries = primaryIds(scopes)
  const { issues } = server.readCoverage
  const found = byKey(server.events, scopes)
  const onDevice = byKey(local, scopes)
  const kept = new Map(
    [...onDevice].filter(([key, event]) => !found.has(key) && isUnread(issues, event, primaries)),
  )

  const hits = new Map(
    [...toHits(found, 'server'), ...toHits(kept, 'device')].map(hit => [hit.event, hit] as const),
  )
  return {
    hits: sortCalendarSearchEvents([...hits.keys()], timezone).flatMap(event => hits.get(event) ?? []),
    serverReadNothing:
      scopes.length > 0 &&
      scopes.every(scope => isUnread(issues, { ...scope, source: scope.platform }, primaries)),
    serverOnlyCount: [...found.keys()].filter(key => !onDevice.has(key)).length,
    deviceOnlyCount: kept.size,
  }
}
