// Reads the other lists that the server sends. A row without its required fields is left out.

import { wireTime } from '#main/foundation/absolute-time.ts'
import { isRecord } from '#shared/outside-values.ts'
import { filledText, finiteNumber, omitUndefined, textOrNull, wireList, wordOf } from '#shared/read-fields.ts'
import type {
  CalendarProposal,
  CalendarReadCoverage,
  CalendarReadIssue,
  DeclinedMeeting,
  DeclinedMeetingsResult,
  OutlookCategory,
} from '#shared/types/calendar-event.ts'
import { declinedCountOf } from './event-details.ts'
import { payloadOf } from './transport.ts'

/**
 * Gives null where `filledText` finds no text, for result fields that are kept as null instead of
 * being left out.
 */
const readTextOrNull = (value: unknown): string | null => filledText(value) ?? null

/** Null when the server sent none. */
export const parseReadCoverage = (value: unknown): CalendarReadCoverage | null => {
  if (!isRecord(value)) return null
  const issues = wireList(value.issues).flatMap((entry): CalendarReadIssue[] => {
    // An issue needs a reason in text form to be kept. A missing provider is no obstacle and
    // becomes 'unknown'.
    if (!isRecord(entry) || typeof entry.reason !== 'string') return []
    return [
      omitUndefined({
        provider: textOrNull(entry.provider) ?? 'unknown',
        reason: entry.reason,
        accountId: textOrNull(entry.account_id) ?? undefined,
        calendarId: textOrNull(entry.calendar_id) ?? undefined,
      }),
    ]
  })
  // An answer that neither confirms completeness nor names a readable issue gets one here, so an
  // incomplete result has at least one reason. For example, {} becomes `complete: false` with
  // 'coverage_unavailable'.
  if (value.complete !== true && issues.length === 0)
    issues.push({ provider: 'cloud', reason: 'coverage_unavailable' })
  // Completeness follows from the issues and not from the server's flag: `complete: true` with one
  // readable issue still gives false.
  return { complete: issues.length === 0, issues }
}

/**
 * `oooEventId` is the id to report when the answer has none. A body that is not a record is read
 * as an empty payload, which gives no meetings instead of an error.
 */
export const parseDeclinedMeetings = (body: unknown, oooEventId: string): DeclinedMeetingsResult => {
  const payload = isRecord(body) ? payloadOf(body) : {}
  const meetings = wireList(payload.meetings).flatMap(entry => parseDeclinedMeeting(entry) ?? [])
  // The server's count goes before the number of readable rows. With `declined_count` 12 and three
  // rows, 12 is passed to `declinedCountOf`; without the field, 3 is.
  return {
    oooEventId: filledText(payload.ooo_event_id) ?? oooEventId,
    declineHandledBy: wordOf(['provider', 'vedovud'] as const, payload.decline_handled_by) ?? null,
    declinedCount: declinedCountOf(finiteNumber(payload.declined_count) ?? meetings.length),
    truncated: payload.truncated === true,
    meetings,
  }
}

const parseDeclinedMeeting = (value: unknown): DeclinedMeeting | null => {
  if (!isRecord(value)) return null
  const [id, start, end] = [value.id, value.start, value.end].map(filledText)
  // Only these three are required. A missing title or calendar id becomes empty text, so the
  // meeting still appears in the list. The times stay as the server's text and are not converted.
  if (!id || !start || !end) return null
  return {
    id,
    calendarId: filledText(value.calendar_id) ?? '',
    title: filledText(value.title) ?? '',
    start,
    end,
    isAllDay: value.is_all_day === true,
    timezone: readTextOrNull(value.timezone),
    organizerName: readTextOrNull(value.organizer_name),
    organizerEmail: readTextOrNull(value.organizer_email),
    declinedAt: readTextOrNull(value.declined_at),
    declinedBy: wordOf(['vedovud', 'provider'] as const, value.declined_by) ?? null,
    canChangeResponse: value.can_change_response === true,
  }
}

export const parseCalendarProposals = (body: unknown): readonly CalendarProposal[] => {
  const payload = isRecord(body) ? payloadOf(body) : {}
  // `flatMap` drops an empty array and takes a plain object as one item, so each row yields one
  // proposal or none.
  return wireList(payload.proposals).flatMap(entry => {
    if (!isRecord(entry)) return []
    const id = filledText(entry.id)
    // Both proposed times must be readable by `wireTime`, or the row is dropped. The original
    // times may be missing and are then null.
    const [proposedStart, proposedEnd] = [entry.proposed_start, entry.proposed_end].map(wireTime)
    if (!id || !proposedStart || !proposedEnd) return []
    // A provider other than exactly 'outlook' counts as 'google'. The status is lowercased before
    // it is compared, so 'Accepted' is read as 'accepted', while an unknown word leaves the field
    // out.
    return omitUndefined({
      id,
      eventId: filledText(entry.event_id) ?? '',
      platform: entry.calendar_provider === 'outlook' ? 'outlook' : 'google',
      proposedStart,
      proposedEnd,
      originalStart: wireTime(entry.original_start) ?? null,
      originalEnd: wireTime(entry.original_end) ?? null,
      message: readTextOrNull(entry.message),
      status: wordOf(
        ['pending', 'accepted', 'declined', 'cancelled', 'expired'],
        filledText(entry.status)?.toLowerCase(),
      ),
      proposerEmail: filledText(entry.proposer_email),
      proposerName: readTextOrNull(entry.proposer_name),
      createdAt: readTextOrNull(entry.created_at),
    } as const)
  })
}

export const parseOutlookCategories = (body: unknown): readonly OutlookCategory[] => {
  const payload = isRecord(body) ? payloadOf(body) : {}
  return wireList(payload.categories).flatMap(entry => {
    if (!isRecord(entry)) return []
    const [name, hex, preset] = [entry.name, entry.hex, entry.preset].map(filledText)
    // A category without a name or colour is dropped. The preset is optional and is omitted when
    // it has no text.
    return name && hex ? omitUndefined({ name, hex, preset }) : []
  })
}
