// Completes an answer of the server with cached events of the calendars that it could not read. They stay in the
// answer, because the window shows nothing else, and so in the cache.

import { dedupeEventCopies, isPrimaryCalendarAlias } from '#shared/calendar/event-identity.ts'
import type {
  CalendarEvent,
  CalendarEventList,
  CalendarEventListParams,
  CalendarReadIssue,
} from '#shared/types/calendar-event.ts'
import type { Log } from '#shared/types/log.ts'
import { IMAP_CALENDAR_EVENT_PREFIX } from '../api/imap-calendars.ts'

type ReadCachedEvents = () => Promise<readonly CalendarEvent[]>

type CompletedAnswer = Readonly<{
  answer: CalendarEventList
  /** True when it is not known what the answer lacks, so that nothing may be deleted because of it. */
  isUpsertOnly: boolean
}>

/** Reasons that mean that the calendar was read, though not just now. */
const _SERVED_READ_REASONS: ReadonlySet<string> = new Set(['cached_projection'])

export const _preserveUnreadEvents = async (
  answer: CalendarEventList,
  request: CalendarEventListParams,
  readCachedEvents: ReadCachedEvents,
  log: Log,
): Promise<CompletedAnswer> => {
  const issues = (answer.readCoverage?.issues ?? []).filter(({ reason }) => !_SERVED_READ_REASONS.has(reason))
  const calendars = issues.filter(namesCalendar)
  const others = issues.filter(issue => !namesCalendar(issue))
  const accountIds = new Set(others.flatMap(({ accountId }) => accountId || []))
  const mailboxIds = new Set(answer.unavailableImapAccountIds)
  const isUpsertOnly = others.some(({ accountId }) => !accountId)
  if (calendars.length + accountIds.size + mailboxIds.size === 0) return { answer, isUpsertOnly }

  const isUnread = ({ id, accountId = '', calendarId }: CalendarEvent): boolean => {
    if (id.startsWith(IMAP_CALENDAR_EVENT_PREFIX)) return mailboxIds.has(accountId)
    return (
      accountIds.has(accountId) ||
      calendars.some(
        failed => failed.calendarId === calendarId && (!failed.accountId || failed.accountId === accountId),
      )
    )
  }

  let cached: readonly CalendarEvent[]
  try {
    cached = await readCachedEvents()
  } catch (error) {
    log.warn('partial refresh cache', { unavailable: error })
    return { answer, isUpsertOnly: true }
  }
  const retained = cached.filter(
    event => isUnread(event) && (isAskedFor(event, request) || isOfUnlistedMailbox(event, request)),
  )
  if (retained.length > 0) {
    const accounts = accountIds.size + mailboxIds.size
    log.info('partial refresh', { retained: retained.length, accounts, calendars: calendars.length })
  }
  const events = dedupeEventCopies([...answer.events, ...retained])
  return { answer: { ...answer, events }, isUpsertOnly }
}

/**
 * Whether the issue names one calendar. An alias does not count: events may carry the calendar's real id, so the issue
 * applies to the whole account.
 */
const namesCalendar = ({ calendarId }: CalendarReadIssue): boolean =>
  Boolean(calendarId) && !isPrimaryCalendarAlias(calendarId ?? '')

const isAskedFor = (
  { accountId, calendarId }: CalendarEvent,
  { calendarIds = [], calendarScopes }: CalendarEventListParams,
): boolean => {
  const isInScopes =
    !calendarScopes ||
    calendarScopes.some(scope => scope.accountId === accountId && scope.calendarId === calendarId)
  return (
    isInScopes && (calendarIds.length === 0 || (calendarId !== undefined && calendarIds.includes(calendarId)))
  )
}

/**
 * Whether the event belongs to an IMAP account whose calendars could not be listed. The window could not name them
 * either, and hides by itself what the user does not want to see.
 */
const isOfUnlistedMailbox = (
  { id, accountId }: CalendarEvent,
  { calendarScopes = [] }: CalendarEventListParams,
): boolean =>
  id.startsWith(IMAP_CALENDAR_EVENT_PREFIX) &&
  calendarScopes.length > 0 &&
  calendarScopes.every(scope => scope.accountId !== accountId)
