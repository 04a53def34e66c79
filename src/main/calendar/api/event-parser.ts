// Reads the server's rows of events. Every screen shows these records, so all values are corrected here and nowhere
// else. A row without its id or its times gives null; nothing throws.

import { commonZoneName } from '#main/foundation/zone-names.ts'
import { calendarTimeInstant, namesZone } from '#shared/calendar/event-time.ts'
import { UNTITLED } from '#shared/calendar/event-title.ts'
import { dropTooDeepStyles } from '#shared/mail/deep-styles.ts'
import { isRecord } from '#shared/outside-values.ts'
import {
  filledText,
  omitUndefined,
  stringsIn,
  type WireRecord,
  wireBoolean,
  wireList,
  wordOf,
} from '#shared/read-fields.ts'
import type { CalendarEvent, CalendarSource, EventKind, EventStatus } from '#shared/types/calendar-event.ts'
import { parseDescriptionHtml, stripHtmlDescription } from './description-text.ts'
import {
  normaliseRsvp,
  parseAttachments,
  parseAttendees,
  parseEventCapabilities,
  parseEventReminder,
  parseMeetingInfo,
  parseOutOfOffice,
  parseRecurrenceRule,
  parseRole,
  textAt,
} from './event-details.ts'

/**
 * The time is either an instant that ends in Z or a clock time without a zone. For whole days it
 * is midnight in the second form.
 */
type TimeValue = Readonly<{ time: string; allDay: boolean; timeZone?: string | undefined }>

const KINDS = [
  'pending',
  'confirmed',
  'focus',
  'personal',
  'recurring',
  'meeting',
] as const satisfies readonly EventKind[]

/**
 * The keys contain letters only, since parseEventType removes everything else. A new type needs
 * its key in that form.
 */
const EVENT_TYPES: ReadonlyMap<string, CalendarEvent['eventType']> = new Map([
  ['default', 'default'],
  ['outofoffice', 'out_of_office'],
  ['focustime', 'focus_time'],
  ['workinglocation', 'working_location'],
] as const)

/**
 * The id and both times are settled first, because any of them can reject the row. After that no
 * field can: each reader gives undefined, null or a default for what it cannot read.
 */
export const parseCalendarEvent = (raw: unknown): CalendarEvent | null => {
  if (!isRecord(raw)) return null
  const id = textAt(raw, 'id', 'event_id')
  const start = isoFromBlock(raw.start_time) ?? isoFromBlock(raw.start)
  if (!id || !start) return null
  // An absent end and an unreadable one are told apart here. Without an end the event ends at its
  // start; with an end such as "later" the row is rejected two lines below.
  const hasEnd = (raw.end_time ?? raw.end ?? null) !== null
  const given = hasEnd ? (isoFromBlock(raw.end_time) ?? isoFromBlock(raw.end)) : start
  if (!given) return null
  // Whole days end at the midnight after the last day, so an end at or before the start is
  // replaced. A start on 2024-05-31 without an end gives 2024-06-01. The texts can be compared
  // directly because ISO dates sort by time.
  const end = start.allDay && given.time <= start.time ? dayAfter(start) : given

  // An unknown platform does not stop the search: calendar_provider is asked next, and "google" is
  // the last resort.
  const source = parseSource(raw.platform) ?? parseSource(raw.calendar_provider) ?? 'google'
  // This text is used twice: stripped of its markup as the description, and for Outlook events
  // also as a source for the HTML.
  const plainSource = textAt(raw, 'description_plain', 'description')
  const richDescription = filledText(raw.description_html)
  const contentType = parseTextFormat(raw.description_content_type)
  const recurring = isRecurring(raw)
  // Fields that are undefined vanish from the event, while outOfOffice and recurrenceRule stay as
  // null. The flags compared with true are false when absent; those read by wireBoolean are left
  // out, so that silence is not taken for "no".
  return omitUndefined({
    id,
    icalUid: filledText(raw.ical_uid)?.trim() || undefined,
    calendarId: filledText(raw.calendar_id),
    accountId: filledText(raw.account_id),
    accountEmail: filledText(raw.account_email),
    source,
    title: textAt(raw, 'title', 'summary') ?? UNTITLED,
    description: stripHtmlDescription(plainSource),
    descriptionHtml: parseDescriptionHtml({
      html: richDescription && dropTooDeepStyles(richDescription),
      contentType,
      outlookText: source === 'outlook' ? plainSource : undefined,
    }),
    descriptionContentType: contentType,
    descriptionFormat: parseTextFormat(raw.description_format),
    etag: filledText(raw.etag),
    reminder: parseEventReminder(raw.effective_reminder) ?? parseEventReminder(raw.reminder),
    reminderSource: wordOf(['event', 'series'], raw.reminder_source),
    location: filledText(raw.location),
    startTime: start.time,
    endTime: end.time,
    timeZone: start.timeZone,
    allDay: start.allDay || end.allDay,
    kind: inferKind(raw, recurring),
    color: filledText(raw.color),
    providerEventColor: filledText(raw.provider_event_color),
    providerEventColorId: filledText(raw.provider_event_color_id),
    providerEventCategories: Array.isArray(raw.provider_event_categories)
      ? stringsIn(raw.provider_event_categories).filter(Boolean)
      : undefined,
    status: parseStatus(raw.status),
    showAs: filledText(raw.show_as),
    eventType: parseEventType(raw),
    outOfOffice: parseOutOfOffice(raw.out_of_office),
    attendees: parseAttendees(raw.attendees),
    attachments: parseAttachments(raw.attachments),
    organizerEmail: filledText(raw.organizer_email),
    organizerName: filledText(raw.organizer_name),
    isOrganizer: wireBoolean(raw.is_organizer),
    role: parseRole(raw.role),
    capabilities: parseEventCapabilities(raw.capabilities),
    supportsSourceAgent: wireBoolean(raw.source_agent_supported),
    myResponseStatus: normaliseRsvp(raw.my_response_status),
    meetingInfo: parseMeetingInfo(raw.meeting_info),
    recurring,
    recurringEventId: filledText(raw.recurring_event_id),
    recurrenceRule: parseRecurrenceRule(raw.recurrence_rule),
    sourceEmailId: filledText(raw.source_email_id),
    sourceEmailSubject: filledText(raw.source_email_subject),
    sourceEmailAccountId: filledText(raw.source_email_account_id),
    isColleagueEvent: raw.is_colleague_event === true,
    colleagueEmail: filledText(raw.colleague_email),
    readOnly: raw.read_only === true,
    freeBusyStatus: filledText(raw.free_busy_status),
    guestsCanInviteOthers:
      wireBoolean(raw.guests_can_invite_others) ?? wireBoolean(raw.guestsCanInviteOthers),
    guestsCanModify: wireBoolean(raw.guests_can_modify),
    guestsCanSeeOtherGuests: wireBoolean(raw.guests_can_see_other_guests),
  })
}

/** Reads the kind of provider. */
export const parseSource = (value: unknown): CalendarSource | undefined => {
  const name = filledText(value)?.toLowerCase()
  return name === 'gmail' ? 'google' : wordOf(['google', 'outlook', 'caldav', 'ics'], name)
}

/**
 * Reads a time, which comes as text or as a record. The record contains a date and, unless it means whole days, a time
 * of day in a zone.
 */
const isoFromBlock = (value: unknown): TimeValue | null => {
  // The conversions below throw on text that is no time, for example on "tomorrow" as a date.
  // Catching that here turns it into null, which lets the caller try its other key.
  try {
    if (typeof value === 'string') return { time: normaliseTime(value), allDay: false }
    if (!isRecord(value)) return null
    const zone = textAt(value, 'timeZone', 'timezone')
    const timeZone = zone && commonZoneName(zone)
    const dateTime = textAt(value, 'datetime', 'dateTime')
    // A time of day takes precedence over a date in the same record. UTC applies only if the
    // record names no zone at all.
    if (dateTime) return { time: calendarTimeInstant(dateTime, timeZone ?? 'UTC'), allDay: false, timeZone }
    const date = filledText(value.date)
    return date ? { time: normaliseTime(`${date}T00:00:00`), allDay: true, timeZone } : null
  } catch {
    return null
  }
}

/** Returns the next day, for feeds in which a whole-day event ends on its own day or has no end. */
const dayAfter = ({ time }: TimeValue): TimeValue => {
  // Calendar arithmetic gets the ends of months and years right, which adding to the digits would
  // not.
  const next = Temporal.PlainDate.from(time.slice(0, 'YYYY-MM-DD'.length)).add({ days: 1 })
  return { time: `${next}T00:00:00`, allDay: true }
}

/** Reads a time that is sent as text. Without a zone it means the local time of the reader, and stays like that. */
const normaliseTime = (text: string): string => {
  // Reading the text as UTC leaves its digits unchanged, so cutting off the fraction and the Z
  // gives back the same clock time: "2024-05-03T08:00" becomes "2024-05-03T08:00:00".
  const instant = calendarTimeInstant(text, 'UTC')
  return namesZone(text) ? instant : instant.slice(0, 'YYYY-MM-DDTHH:MM:SS'.length)
}

/**
 * Any one of the three signs is enough, since a single occurrence may have only the id of its
 * series.
 */
const isRecurring = ({ is_recurring: flag, recurring_event_id: series, recurrence }: WireRecord): boolean =>
  flag === true || filledText(series) !== undefined || wireList(recurrence).length > 0

const inferKind = (raw: WireRecord, recurring: boolean): EventKind => {
  // A stated kind wins if it is known; an unknown one is ignored and the kind is inferred from the
  // row.
  const stated = wordOf(KINDS, textAt(raw, 'kind', 'category')?.toLowerCase())
  if (stated) return stated
  if (recurring) return 'recurring'
  // The raw entries are counted, so a row whose guests are all unreadable is still a meeting.
  return wireList(raw.attendees).length > 0 ? 'meeting' : 'personal'
}

const parseTextFormat = (value: unknown): 'text' | 'html' | undefined =>
  wordOf(['text', 'html'], filledText(value)?.toLowerCase())

const parseStatus = (value: unknown): EventStatus | undefined => {
  const status = filledText(value)?.toLowerCase()
  // The American spelling is the only one converted. Other unknown words give undefined.
  return status === 'canceled' ? 'cancelled' : wordOf(['confirmed', 'tentative', 'cancelled'], status)
}

/** Only out-of-office events have that record. Their provider may not know types, and send them as normal events. */
const parseEventType = ({
  event_type: type,
  out_of_office: outOfOffice,
}: WireRecord): CalendarEvent['eventType'] => {
  // This comes before the type is read, because such a row may well say "default".
  if (isRecord(outOfOffice)) return 'out_of_office'
  // Removing all but letters makes "outOfOffice" and "out_of_office" the same key, "outofoffice".
  const words = filledText(type)
    ?.toLowerCase()
    .replace(/[^a-z]/g, '')
  return EVENT_TYPES.get(words ?? '')
}
