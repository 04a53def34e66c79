// Reads the backend's records of meeting invitations.

import { withZone } from '#main/foundation/absolute-time.ts'
import { commonZoneName } from '#main/foundation/zone-names.ts'
import { calendarTimeMs, namesZone } from '#shared/calendar/event-time.ts'
import { isRecord } from '#shared/outside-values.ts'
import {
  filledText,
  firstOf,
  textOrNull,
  wireList,
  wireNumber,
  wireText,
  wordOf,
} from '#shared/read-fields.ts'
import type {
  AttendeeStatus,
  CalendarAttendee,
  CalendarInvitation,
  CalendarInviteImportTarget,
  InvitationMethod,
  InvitationRecurrence,
} from '#shared/types/email.ts'

/**
 * Also the list of accepted words: `statusOf` gives undefined for a status that is not in it.
 */
const ATTENDEE_STATUSES: readonly AttendeeStatus[] = ['NEEDS-ACTION', 'ACCEPTED', 'DECLINED', 'TENTATIVE']

const CALENDAR_METHODS: readonly InvitationMethod[] = [
  'PUBLISH',
  'REQUEST',
  'REPLY',
  'ADD',
  'CANCEL',
  'REFRESH',
  'COUNTER',
  'DECLINECOUNTER',
]

const EVENT_RECURRENCES: readonly InvitationRecurrence[] = [
  'none',
  'daily',
  'weekly',
  'monthly',
  'yearly',
  'custom',
]

/**
 * Upper-cases first, so "accepted" matches "ACCEPTED". Each caller picks its own fallback for
 * undefined.
 */
const statusOf = (value: unknown): AttendeeStatus | undefined =>
  wordOf(ATTENDEE_STATUSES, wireText(value).toUpperCase())

/**
 * An attendee is known by the address, so an entry without one is dropped. A missing or unknown
 * status is read as not yet answered.
 */
export const parseCalendarAttendee = (value: unknown): CalendarAttendee | null => {
  if (!isRecord(value)) return null
  const email = wireText(value.email)
  if (!email) return null
  return {
    email,
    name: textOrNull(value.name),
    status: statusOf(value.status) ?? 'NEEDS-ACTION',
    isOrganizer: firstOf(value, 'is_organizer', 'isOrganizer') === true,
    isOptional: firstOf(value, 'is_optional', 'isOptional') === true,
  }
}

/** Returns null for a value that names no meeting. */
export const parseCalendarInvitation = (value: unknown): CalendarInvitation | null => {
  if (!isRecord(value)) return null
  const uid = wireText(value.uid)
  const summary = wireText(value.summary)
  // Either one is enough. An invitation without a uid is still shown by its summary, so callers
  // must expect an empty `uid`.
  if (!uid && !summary) return null
  const read = (...keys: readonly string[]): unknown => firstOf(value, ...keys)
  const timezone = filledText(value.timezone) ?? 'UTC'
  const isAllDay = read('is_all_day', 'isAllDay') === true
  // Binds the meeting's zone and all-day flag, so that all four times of the record are read by
  // the same rule.
  const readTime = (...keys: readonly string[]): string =>
    meetingTime(wireText(read(...keys)), { timezone, isAllDay })
  // Unknown words fall back to "REQUEST" for the method and "none" for the recurrence. The user's
  // own answers become null instead of "NEEDS-ACTION", which keeps "not stated" apart from "not
  // answered". `calendarCopyAdded` is present only when true. The original times are null when the
  // record has none.
  return {
    uid,
    method: wordOf(CALENDAR_METHODS, wireText(value.method).toUpperCase()) ?? 'REQUEST',
    summary,
    startTime: readTime('start_time', 'startTime'),
    endTime: readTime('end_time', 'endTime'),
    timezone,
    isAllDay,
    location: textOrNull(value.location),
    conferenceUrl: textOrNull(read('conference_url', 'conferenceUrl')),
    organizer: parseCalendarAttendee(value.organizer),
    attendees: wireList(value.attendees).flatMap(attendee => parseCalendarAttendee(attendee) ?? []),
    description: textOrNull(value.description),
    descriptionHtml: textOrNull(read('description_html', 'descriptionHtml')),
    recurrence: wordOf(EVENT_RECURRENCES, wireText(value.recurrence).toLowerCase()) ?? 'none',
    recurrenceRule: textOrNull(read('recurrence_rule', 'recurrenceRule')),
    sequence: wireNumber(value.sequence),
    status: filledText(value.status) ?? 'CONFIRMED',
    userResponseStatus: statusOf(read('user_response_status', 'userResponseStatus')) ?? null,
    ...(read('calendar_copy_added', 'calendarCopyAdded') === true && { calendarCopyAdded: true }),
    occurrenceResponseStatus:
      statusOf(read('occurrence_response_status', 'occurrenceResponseStatus')) ?? null,
    eventId: filledText(read('event_id', 'eventId')) ?? null,
    responder: parseCalendarAttendee(value.responder),
    originalStartTime: readTime('original_start_time', 'originalStartTime') || null,
    originalEndTime: readTime('original_end_time', 'originalEndTime') || null,
  }
}

/** A time without an offset is in the meeting's time zone. All-day meetings use UTC. */
const meetingTime = (
  text: string,
  { timezone, isAllDay }: Pick<CalendarInvitation, 'timezone' | 'isAllDay'>,
): string => {
  // Three cases skip the conversion and go to `withZone`: an all-day meeting, a text that names
  // its zone, and a text that `calendarTimeMs` cannot place. Otherwise "2027-01-02T09:00:00" in
  // Europe/Berlin, one hour ahead of UTC in January, becomes "2027-01-02T08:00:00.000Z". The zone
  // name is passed through `commonZoneName` first.
  const timeMs = isAllDay || namesZone(text) ? null : calendarTimeMs(text, commonZoneName(timezone))
  return timeMs === null ? withZone(text) : new Date(timeMs).toISOString()
}

/**
 * Used only to build a label when the backend sends none.
 */
const IMPORT_PROVIDERS = { google: 'Google', caldav: 'Yahoo' } as const

/** Returns null when the invitation cannot be copied into a calendar. */
export const parseCalendarInviteImportTarget = (value: unknown): CalendarInviteImportTarget | null => {
  if (!isRecord(value)) return null
  const platform = wordOf(['google', 'caldav'], value.platform)
  const accountEmail = wireText(value.account_email).trim()
  const calendarId = wireText(value.calendar_id).trim()
  // A CalDAV target must name its calendar, while a Google target may leave it out.
  if (!platform || !accountEmail || (platform === 'caldav' && !calendarId)) return null
  // A blank label counts as missing, so the label is never empty.
  const label = wireText(value.label).trim() || `${IMPORT_PROVIDERS[platform]} Calendar (${accountEmail})`
  // `calendarId` is added only when it is filled, so a Google target without one has no such key.
  return { platform, accountEmail, label, ...(calendarId && { calendarId }) }
}
