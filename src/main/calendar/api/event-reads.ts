/*
 * Reads calendar events from two sources, the server behind the transport and an optional set of
 * IMAP calendars, and joins them into one answer. Listing takes the server's answer as its base:
 * an error there rejects the call, while a failed IMAP read leaves the server's events in place
 * and names the affected accounts. Searching divides the scopes between both sources, asks them in
 * parallel, and lets each turn its own failure into coverage issues. A changed session is the
 * exception on the IMAP side: it rejects the call, so that events of two sign-ins are not mixed.
 */
import { redactText } from '#main/foundation/http/redact-url.ts'
import { filterCalendarSearchEvents, sortCalendarSearchEvents } from '#shared/calendar/event-search.ts'
import { messageOf } from '#shared/outside-values.ts'
import { omitUndefined, type WireRecord, wireList } from '#shared/read-fields.ts'
import type {
  CalendarEvent,
  CalendarEventList,
  CalendarEventListParams,
  CalendarReadIssue,
  CalendarScope,
  CalendarSearchParams,
  CalendarSearchResult,
  CalendarSearchScope,
} from '#shared/types/calendar-event.ts'
import { parseReadCoverage } from './answer-lists.ts'
import { failureValues, ImapCalendarSessionChangedError } from './errors.ts'
import { parseCalendarEvent } from './event-parser.ts'
import {
  _envelopeData,
  type CalendarApi,
  logCall,
  payloadOf,
  type ReadOptions,
  readAnswer,
  requestOptions,
} from './transport.ts'

type Found = Readonly<{ events: readonly CalendarEvent[]; issues: readonly CalendarReadIssue[] }>

const DAY_MS = 24 * 60 * 60 * 1000
const LOGGED_ANSWER_LENGTH = 800

/**
 * Moves an instant by steps of exactly 24 hours and writes it in UTC: 2024-09-02T00:00:00Z with -1
 * becomes 2024-09-01T00:00:00.000Z. Text that is no date makes toISOString throw, so callers need
 * to call this where an error is handled.
 */
const shiftDays = (instant: string, days: number): string =>
  new Date(Date.parse(instant) + days * DAY_MS).toISOString()

const scopesForWire = (scopes: readonly CalendarScope[]) =>
  scopes.map(({ accountId, calendarId }) => ({ account_id: accountId, calendar_id: calendarId }))

/** Lists and searches events. The server asks Google and Outlook; the calendars of IMAP accounts are added here. */
export const eventReads = ({ transport, imapCalendars }: CalendarApi) => {
  const searchServer = async (
    { query, start, end, timezone }: CalendarSearchParams,
    scopes: readonly CalendarSearchScope[],
  ): Promise<Found> => {
    // A search that covers nothing but IMAP calendars ends here without a request, and without an
    // issue that would mark it incomplete.
    if (scopes.length === 0) return { events: [], issues: [] }
    try {
      const body = { query, start, end, timezone, scopes: scopesForWire(scopes) }
      const client = await transport.post('searchEvents', '/api/ai-calendar/events/search', { body })
      const data = _envelopeData(readAnswer(client, 'searchEvents'))
      if (!Array.isArray(data.events)) throw new Error('Invalid calendar search response')
      const events = data.events.flatMap(row => parseCalendarEvent(row) ?? [])
      // Rows that the parser gives up on are counted rather than silently lost: 5 rows with 3
      // readable events add 2 issues, and each of them makes the whole search incomplete.
      const unreadable = data.events.length - events.length
      return {
        events,
        issues: [
          ...(parseReadCoverage(data.read_coverage)?.issues ?? [cloudIssue('coverage_unavailable')]),
          ...Array.from({ length: unreadable }, () => cloudIssue('event_date_unreadable')),
        ],
      }
    } catch (error) {
      logCall('warn', 'searchEvents server read failed', failureValues(error))
      // The failure becomes an issue instead of a rejection, because Promise.all in searchEvents
      // would otherwise discard the IMAP results too.
      return { events: [], issues: [cloudIssue('provider_read_failed')] }
    }
  }

  const searchImapCalendars = async (
    search: CalendarSearchParams,
    scopes: readonly CalendarSearchScope[],
  ): Promise<Found> => {
    if (!imapCalendars || scopes.length === 0) return { events: [], issues: [] }
    // The server keeps a copy of an IMAP account's calendar, and never reads it freshly.
    const served = scopes.map(({ accountId, calendarId }) => ({
      provider: 'caldav',
      accountId,
      calendarId,
      reason: 'cached_projection',
    }))
    try {
      // The window is a day wider at both ends than the search: 2 to 3 September is read as 1 to 4
      // September. The surplus is harmless because the filter below gets the search with its
      // original bounds.
      const window = {
        start: shiftDays(search.start, -1),
        end: shiftDays(search.end, 1),
        timezone: search.timezone,
        calendarIds: scopes.map(({ calendarId }) => calendarId),
      }
      const accountIds = new Set(scopes.map(({ accountId }) => accountId))
      // The second argument is the place of the abort signal, which a search does not have. The
      // account ids narrow the read to the accounts that occur in the scopes.
      const events = await imapCalendars.events(window, undefined, accountIds)
      // The issues in served are returned on success as well, so a search with at least one scope
      // handled here never reports complete coverage.
      return { events: filterCalendarSearchEvents(events, { ...search, scopes }), issues: served }
    } catch (error) {
      if (error instanceof ImapCalendarSessionChangedError) throw error
      // One issue is made per scope, not per account: two calendars of the same account give two
      // entries, in addition to the two already in served.
      const failed = scopes.map(({ accountId }) => ({
        provider: 'caldav',
        accountId,
        reason: 'provider_read_failed',
      }))
      return { events: [], issues: [...served, ...failed] }
    }
  }

  return {
    async listEvents(params: CalendarEventListParams, options: ReadOptions = {}): Promise<CalendarEventList> {
      const { start, end, timezone, syncToken, calendarIds = [], calendarScopes } = params
      // An empty sync token or an empty list of ids counts as not given. An empty calendarScopes
      // array, however, is still sent, as the text "[]", because only a missing value skips the
      // conversion.
      const query = {
        start,
        end,
        sync_token: syncToken || undefined,
        calendar_ids: calendarIds.length > 0 ? calendarIds.join(',') : undefined,
        calendar_scopes: calendarScopes && JSON.stringify(scopesForWire(calendarScopes)),
      }
      const path = '/api/ai-calendar/events'
      const client = await transport.get('listEvents', path, query, requestOptions(options))
      // This stands outside the try block below, so an error thrown here fails the whole listing,
      // even if the IMAP calendars could have answered.
      const envelope = readAnswer(client, 'listEvents')
      const rows = _extractEventArray(envelope)
      const events = rows.flatMap(row => parseCalendarEvent(row) ?? [])

      let unavailableImapAccountIds: readonly string[] | undefined
      try {
        const imapWindow = { start, end, timezone, calendarIds }
        // The events are added only after the IMAP read has finished, so a failed read leaves the
        // list exactly as the server gave it. Without IMAP calendars nothing is added.
        events.push(...((await imapCalendars?.events(imapWindow, options.signal)) ?? []))
      } catch (error) {
        // A cancelled read and a changed session must not look like an unavailable account: in
        // both cases the caller should get no list at all.
        if (options.signal?.aborted || error instanceof ImapCalendarSessionChangedError) throw error
        unavailableImapAccountIds = imapCalendars?.connectedAccountIds()
        logCall('warn', `IMAP calendar events unavailable: ${messageOf(error)}`)
      }

      const readCoverage = parseReadCoverage(payloadOf(envelope).read_coverage) ?? undefined
      if (readCoverage && !readCoverage.complete) {
        const issues = readCoverage.issues.map(({ provider, reason }) => `${provider}/${reason}`).join(',')
        logCall('warn', 'listEvents incomplete', { issues, start, end })
      }
      const allDay = events.filter(event => event.allDay).length
      // The value parsed also counts the IMAP events, so it can be larger than raw, which counts
      // the server's rows alone.
      logCall('info', 'listEvents', { raw: rows.length, parsed: events.length, all_day: allDay, start, end })
      // The condition looks at the server's rows, so the hint is logged even when IMAP calendars
      // have supplied events.
      if (rows.length === 0)
        logCall('info', 'listEvents empty hint:check_calendar_oauth', {
          calendar_ids: calendarIds.length || 'none',
          envelope: redactText(JSON.stringify(envelope), LOGGED_ANSWER_LENGTH),
        })
      const nextSyncToken = typeof envelope.sync_token === 'string' ? envelope.sync_token : undefined
      return omitUndefined({ events, syncToken: nextSyncToken, readCoverage, unavailableImapAccountIds })
    },

    /** Names in the coverage what could not be searched. Throws only when somebody else has signed in meanwhile. */
    async searchEvents(search: CalendarSearchParams): Promise<CalendarSearchResult> {
      // The session is remembered before the first await and compared after both reads. Taking it
      // later would miss a change that happened while they were running.
      const sessionId = transport.sessionId()
      // One snapshot of the accounts decides both halves of the split, so each scope goes to
      // exactly one source. Without IMAP calendars the set is empty and every scope goes to the
      // server.
      const imapAccountIds = new Set(imapCalendars?.connectedAccountIds())
      const isImap = ({ accountId }: CalendarSearchScope) => imapAccountIds.has(accountId)
      const found = await Promise.all([
        searchServer(
          search,
          search.scopes.filter(scope => !isImap(scope)),
        ),
        searchImapCalendars(search, search.scopes.filter(isImap)),
      ])
      if (transport.sessionId() !== sessionId) throw new ImapCalendarSessionChangedError()
      const { start, end, timezone } = search
      const events = sortCalendarSearchEvents(
        found.flatMap(part => part.events),
        timezone,
      )
      // A single issue from either source is enough to set complete to false, while the events
      // that were found are still returned.
      const issues = found.flatMap(part => part.issues)
      return {
        events,
        totalCount: events.length,
        range: { start, end, timezone },
        readCoverage: { complete: issues.length === 0, issues },
      }
    },
  }
}

const cloudIssue = (reason: string): CalendarReadIssue => ({ provider: 'cloud', reason })

const _extractEventArray = (envelope: WireRecord): readonly unknown[] => {
  // The list can lie in several places, and the first array in this order wins, even an empty one:
  // a top-level events of [] hides filled items further in.
  const { events, items } = _envelopeData(envelope)
  const lists = [envelope.events, events, items, envelope.data]
  return wireList(lists.find(Array.isArray))
}
