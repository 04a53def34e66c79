// Reads one event, and answers and forwards invitations.

import {
  filledText,
  omitUndefined,
  recordOf,
  wireBoolean,
  wireList,
  wireText,
  wordOf,
} from '#shared/read-fields.ts'
import type {
  CalendarEvent,
  CalendarProposal,
  DeclinedMeetingsParams,
  DeclinedMeetingsResult,
  GetEventParams,
  ProposeNewTimeParams,
  ProposeNewTimeResult,
  RespondEventParams,
  RsvpExceptionRef,
  RsvpResult,
} from '#shared/types/calendar-event.ts'
import { parseCalendarProposals, parseDeclinedMeetings } from './answer-lists.ts'
import { CalendarApiError, failureValues } from './errors.ts'
import { parseCalendarEvent } from './event-parser.ts'
import { IMAP_CALENDAR_EVENT_PREFIX } from './imap-calendars.ts'
import {
  _envelopeData,
  type CalendarApi,
  eventPath,
  logCall,
  payloadOf,
  type ReadOptions,
  readAnswer,
  requestOptions,
} from './transport.ts'

/**
 * Bundles the calls around one event, all using the same transport. readEvent stays private, so
 * that getEvent can decide in one place what becomes of its errors.
 */
export const invitations = ({ transport }: CalendarApi) => {
  // Makes the request and lets errors through to getEvent. An event that cannot be parsed gives
  // null and a warning, even with `reportFailure`, because no error is thrown for it.
  const readEvent = async (params: GetEventParams, options: ReadOptions): Promise<CalendarEvent | null> => {
    const { eventId, platform, refreshProvider, calendarId } = params
    // Undefined stands for a parameter that is not set. The calendar id counts only together with
    // a refresh from the provider, so { calendarId: 'primary' } alone does not send it.
    const query = {
      platform,
      refresh_provider: refreshProvider ? 'true' : undefined,
      refresh_attachments: params.refreshAttachments ? 'true' : undefined,
      account_email: params.accountEmail || undefined,
      calendar_id: (refreshProvider && calendarId) || undefined,
    }
    const client = await transport.get('getEvent', eventPath(eventId), query, requestOptions(options))
    // Comes before readAnswer so that the error carries the server's own error_code. A code that
    // is not text is left out.
    if (params.reportFailure && client.status >= 400) {
      const code = recordOf(client.data).error_code
      throw new CalendarApiError(
        `getEvent: HTTP ${client.status}`,
        client.status,
        typeof code === 'string' ? code : undefined,
      )
    }
    const event = parseCalendarEvent(payloadOf(readAnswer(client, 'getEvent')))
    if (!event) {
      logCall('warn', 'getEvent unparseable', { event_id: eventId, platform })
      return null
    }
    // Logs the type and length of the description, not its content.
    logCall('info', 'getEvent', {
      event_id: eventId,
      platform,
      content_type: event.descriptionContentType ?? 'none',
      html_len: event.descriptionHtml?.length ?? 0,
    })
    return event
  }

  return {
    /**
     * The only read that returns the formatted description. Returns null also after a failure, unless `reportFailure`
     * is set.
     */
    async getEvent(params: GetEventParams, options: ReadOptions = {}): Promise<CalendarEvent | null> {
      const { eventId, platform, reportFailure } = params
      // The server does not know these ids, so no request is made. The result is null even with
      // `reportFailure`.
      if (eventId.startsWith(IMAP_CALENDAR_EVENT_PREFIX)) return null
      try {
        // The await is needed: without it a rejected promise would leave the function without
        // passing through the catch below.
        return await readEvent(params, options)
      } catch (error) {
        // Logged in both cases, since a caller that gets null cannot tell a failure from an event
        // that could not be read.
        logCall('warn', 'getEvent failed', { event_id: eventId, platform, ...failureValues(error) })
        if (reportFailure) throw error
        return null
      }
    },

    // Sends the user's answer to an invitation and reports what the server did with it. Failures
    // reach the caller, unlike those of getEvent.
    async respondEvent(params: RespondEventParams): Promise<RsvpResult> {
      const { eventId, platform, response, accountEmail, etag, scope } = params
      // A comment of blanks becomes undefined and is not sent, while ' Gladly ' is sent as
      // 'Gladly'.
      const comment = params.comment?.trim() || undefined
      // from_account is null if no account is given, so omitUndefined keeps it. The etag goes
      // along for CalDAV alone, and an empty etag or scope is dropped.
      const body = omitUndefined({
        response,
        from_account: accountEmail ?? null,
        etag: platform === 'caldav' ? etag || undefined : undefined,
        scope: scope || undefined,
        comment,
      })
      const client = await transport.post('respondEvent', eventPath(eventId, '/rsvp'), {
        query: { platform },
        body,
      })
      const data = _envelopeData(readAnswer(client, 'respondEvent'))
      // Fields the server did not send, or sent with unusable values, are absent from the result
      // and not guessed. providerUpdated is the exception: it is true unless the server explicitly
      // says false.
      const result: RsvpResult = omitUndefined({
        eventId,
        htmlLink: '',
        providerUpdated: data.provider_updated !== false,
        fallback: filledText(data.fallback),
        appliedScope: wordOf(['single', 'all'] as const, data.applied_scope),
        seriesId: filledText(data.series_id),
        exceptionsAnswered: parseRsvpExceptionRefs(data.exceptions_answered),
        exceptionsFailed: parseRsvpExceptionRefs(data.exceptions_failed),
        exceptionsComplete: wireBoolean(data.exceptions_complete),
      })
      // The text of the comment stays out of the log. For the exceptions, 'none' means that the
      // server sent no list, while 0 means a list without a usable entry.
      logCall('info', 'respondEvent', {
        event_id: eventId,
        platform,
        response,
        scope: scope ?? 'default',
        has_comment: comment ? 'yes' : 'no',
        provider_updated: result.providerUpdated,
        applied_scope: result.appliedScope ?? 'none',
        exceptions_answered: result.exceptionsAnswered?.length ?? 'none',
        exceptions_failed: result.exceptionsFailed?.length ?? 'none',
        exceptions_complete: result.exceptionsComplete ?? 'none',
      })
      return result
    },

    // Sends a proposal for another time. The message and the account are always part of the body,
    // as null if they are missing; an empty message stays an empty text.
    async proposeNewTime(params: ProposeNewTimeParams): Promise<ProposeNewTimeResult> {
      const { eventId, platform, proposedStart, proposedEnd, message, accountEmail } = params
      const body = {
        proposed_start: proposedStart,
        proposed_end: proposedEnd,
        message: message ?? null,
        from_account: accountEmail ?? null,
      }
      const client = await transport.post('proposeNewTime', eventPath(eventId, '/propose-new-time'), {
        query: { platform },
        body,
      })
      const { delivery } = _envelopeData(readAnswer(client, 'proposeNewTime'))
      logCall('info', 'proposeNewTime', { event_id: eventId, platform })
      // `delivery` is left out unless it is one of the two known words, so callers have to cope
      // without it.
      return omitUndefined({
        eventId,
        htmlLink: '',
        delivery: wordOf(['native', 'comment'] as const, delivery),
      })
    },

    // Failures are passed on, so an empty list does not stand for a request that went wrong.
    async listProposals({
      eventId,
      platform,
    }: Readonly<{ eventId: string; platform: string }>): Promise<readonly CalendarProposal[]> {
      const client = await transport.get('listProposals', eventPath(eventId, '/proposals'), { platform })
      const proposals = parseCalendarProposals(readAnswer(client, 'listProposals'))
      logCall('info', 'listProposals', { event_id: eventId, platform, count: proposals.length })
      return proposals
    },

    // Only the 404 is turned into an empty result. It has to be caught before readAnswer, and
    // every other answer goes through readAnswer so that a failure such as a 500 still rejects.
    async listDeclinedMeetings(params: DeclinedMeetingsParams): Promise<DeclinedMeetingsResult> {
      const { eventId, platform, accountEmail } = params
      const client = await transport.get('listDeclinedMeetings', eventPath(eventId, '/declined-meetings'), {
        platform,
        account_email: accountEmail || undefined,
      })
      // A server that does not keep these lists answers with 404. Then there is nothing to show.
      if (client.status === 404) return parseDeclinedMeetings({}, eventId)
      const result = parseDeclinedMeetings(readAnswer(client, 'listDeclinedMeetings'), eventId)
      const { meetings, truncated } = result
      logCall('info', 'listDeclinedMeetings', {
        event_id: eventId,
        platform,
        count: meetings.length,
        truncated,
      })
      return result
    },
  }
}

/**
 * Keeps the difference between no list (undefined) and an empty one. Entries without a filled id
 * are dropped, as they name no date, and a missing start becomes an empty text: [{ start: 's' },
 * 'x', { id: 'moved' }] gives one entry with the id 'moved'.
 */
const parseRsvpExceptionRefs = (value: unknown): readonly RsvpExceptionRef[] | undefined =>
  Array.isArray(value)
    ? wireList(value).flatMap(entry => {
        const { id, start } = recordOf(entry)
        return typeof id === 'string' && id ? { id, start: wireText(start) } : []
      })
    : undefined
