// Reads the records inside an event: its guests, files, meeting, rules and permissions. Entries that cannot be read are
// left out.

import { wireTime } from '#main/foundation/absolute-time.ts'
import { RECURRING_SCOPES, REMINDER_MINUTE_OPTIONS } from '#shared/calendar/constants.ts'
import { GUEST_PERMISSION_KEYS, type GuestPermissionKey } from '#shared/calendar/guest-permissions.ts'
import { FREQUENCIES, WEEKDAY_CODES } from '#shared/calendar/recurrence.ts'
import { isRecord } from '#shared/outside-values.ts'
import {
  filledText,
  finiteNumber,
  omitUndefined,
  recordOf,
  type WireRecord,
  wireBoolean,
  wireList,
  wordOf,
} from '#shared/read-fields.ts'
import type {
  AttendeeResponse,
  CalendarAttendee,
  CalendarEventAttachment,
  CalendarMeetingInfo,
  EventCapabilities,
  EventReminder,
  EventRole,
  MeetingType,
  OutOfOfficeInfo,
  RecurrenceRule,
  RecurringScope,
  ScopedEventAction,
} from '#shared/types/calendar-event.ts'
import { GUEST_PERMISSION_WIRE_KEYS } from './event-wire-form.ts'

/**
 * The type check rejects a word that is not a ScopedEventAction, but it does not report an action
 * that is absent here. parseActionScopes looks up only these keys, so a new action has to be added
 * to this list before its scopes are read.
 */
const SCOPED_ACTIONS = [
  'edit',
  'delete_personal',
  'cancel',
  'remove_from_my_calendar',
  'rsvp',
  'recolor',
] as const satisfies readonly ScopedEventAction[]

/**
 * The keys are in lower case because normaliseRsvp lowers the text before the lookup. Separators
 * are not removed, which is why "needsaction" and "needs_action" both need an entry. An organizer
 * counts as having accepted.
 */
const RESPONSES: ReadonlyMap<string, AttendeeResponse> = new Map([
  ['accepted', 'accepted'],
  ['organizer', 'accepted'],
  ['tentative', 'tentative'],
  ['tentativelyaccepted', 'tentative'],
  ['declined', 'declined'],
  ['needsaction', 'needsAction'],
  ['notresponded', 'needsAction'],
  ['needs_action', 'needsAction'],
])

const MEETING_TYPES = [
  'google_meet',
  'teams',
  'zoom',
  'webex',
  'gotomeeting',
  'viriroro',
  'other',
] as const satisfies readonly MeetingType[]

const lowerCase = (value: unknown): string | undefined => filledText(value)?.toLowerCase()

/** Returns the first text that is not empty among the given keys. */
export const textAt = (record: WireRecord, ...keys: readonly string[]): string | undefined =>
  keys.map(key => filledText(record[key])).find(Boolean)

/**
 * The search compares with undefined and not by truth, because false is a real answer. With
 * can_edit "yes" and canEdit false, the first key gives nothing and the result is false.
 */
const flagAt = (record: WireRecord, ...keys: readonly string[]): boolean | undefined =>
  keys.map(key => wireBoolean(record[key])).find(value => value !== undefined)

/**
 * Turning an empty list into undefined lets omitUndefined drop the whole field. Readers for which
 * an empty list has a meaning of its own must not use this.
 */
const unlessEmpty = <Item>(list: readonly Item[]): readonly Item[] | undefined =>
  list.length > 0 ? list : undefined

/**
 * A word that is not in the table gives undefined and not "needsAction", so an unknown answer is
 * not shown as a pending one.
 */
export const normaliseRsvp = (value: unknown): AttendeeResponse | undefined =>
  RESPONSES.get(lowerCase(value) ?? '')

export const parseRole = (value: unknown): EventRole | undefined =>
  wordOf(['organizer', 'invitee', 'personal', 'unknown'], lowerCase(value))

/**
 * An entry without an email is dropped, since a guest needs at least that. If no entry remains,
 * the result is undefined and not an empty list.
 */
export const parseAttendees = (value: unknown): readonly CalendarAttendee[] | undefined =>
  unlessEmpty(
    wireList(value).flatMap(entry => {
      const row = recordOf(entry)
      const email = textAt(row, 'email', 'address')
      if (!email) return []
      // Both ends are converted first because each is kept only if the other is readable too. A
      // guest with a proposed start and no end gets neither field.
      const [proposedStart, proposedEnd] = [row.proposed_start_time, row.proposed_end_time].map(wireTime)
      // The field "status" is consulted only if response_status is null or absent. With
      // response_status "none" and status "accepted", the lookup gets "none" and the guest has no
      // response at all.
      return omitUndefined({
        email,
        name: textAt(row, 'name', 'display_name'),
        responseStatus: normaliseRsvp(row.response_status ?? row.status),
        optional: row.is_optional === true,
        proposedStart: proposedEnd && proposedStart,
        proposedEnd: proposedStart && proposedEnd,
        comment: filledText(row.comment)?.trim() || undefined,
      })
    }),
  )

export const parseAttachments = (value: unknown): readonly CalendarEventAttachment[] | undefined =>
  unlessEmpty(
    wireList(value).flatMap(entry => {
      const row = recordOf(entry)
      // The name is trimmed before the check below, so a name of blanks drops the attachment, and
      // " plan.pdf " becomes "plan.pdf".
      const filename = textAt(row, 'filename', 'name', 'title')?.trim()
      if (!filename) return []
      // A size of 0 is valid and stays. A negative one is left out without losing the attachment.
      const size = finiteNumber(row.size)
      return omitUndefined({
        attachmentId: filledText(row.attachment_id),
        filename,
        fileUrl: filledText(row.file_url),
        mimeType: filledText(row.mime_type),
        size: size !== undefined && size >= 0 ? size : undefined,
        iconLink: filledText(row.icon_link),
      })
    }),
  )

export const parseMeetingInfo = (value: unknown): CalendarMeetingInfo | undefined => {
  const row = recordOf(value)
  // Only the boolean true counts. Without it the whole record is ignored, even if it has a URL.
  if (row.is_online_meeting !== true) return undefined
  // An absent type stays absent, while an unknown one becomes "other": "Jitsi" gives "other", and
  // no text gives no meetingType.
  const type = lowerCase(row.meeting_type)
  return omitUndefined({
    isOnlineMeeting: true,
    meetingUrl: filledText(row.meeting_url),
    meetingType: type === undefined ? undefined : (wordOf(MEETING_TYPES, type) ?? 'other'),
    meetingId: filledText(row.meeting_id),
    passcode: filledText(row.passcode),
    meetingInfoSource: wordOf(['structured', 'text_match'], row.meeting_info_source),
  } as const)
}

export const parseEventCapabilities = (value: unknown): EventCapabilities | undefined => {
  const row = recordOf(value)
  // Two readers share this value and treat an empty list differently. An empty "edit" list gives
  // no supportedEditScopes, but supportedScopes keeps it as edit: [].
  const scopes = row.supported_scopes ?? row.supportedScopes
  const capabilities = omitUndefined({
    role: parseRole(row.role),
    canEdit: flagAt(row, 'can_edit', 'canEdit'),
    canManageAttachments: flagAt(row, 'can_manage_attachments', 'canManageAttachments'),
    canDeletePersonal: flagAt(row, 'can_delete_personal', 'canDeletePersonal'),
    canCancelForAll: flagAt(row, 'can_cancel_for_all', 'canCancelForAll'),
    canRemoveFromMyCalendar: flagAt(row, 'can_remove_from_my_calendar', 'canRemoveFromMyCalendar'),
    canRsvp: flagAt(row, 'can_rsvp', 'canRsvp'),
    canProposeNewTime: flagAt(row, 'can_propose_new_time', 'canProposeNewTime'),
    canRecolor: flagAt(row, 'can_recolor', 'canRecolor'),
    supportedEditScopes: parseEditScopes(scopes),
    supportedScopes: parseActionScopes(scopes),
    supportedGuestPermissions: parseGuestPermissionKeys(
      row.supported_guest_permissions ?? row.supportedGuestPermissions,
    ),
    readOnlyReason: wordOf(
      ['read_only_calendar', 'unknown_identity', 'cancelled', 'not_organizer', 'provider_unsupported'],
      row.read_only_reason ?? row.readOnlyReason,
    ),
  })
  // A record in which nothing could be read gives undefined, so callers can tell "the server said
  // nothing" from a stated permission.
  return Object.keys(capabilities).length > 0 ? capabilities : undefined
}

/**
 * The set removes repeated scopes and keeps the order of their first appearance: all, single, all,
 * some becomes all, single, because "some" is not a known scope.
 */
const scopesIn = (list: unknown): readonly RecurringScope[] => [
  ...new Set(wireList(list).flatMap(scope => wordOf(RECURRING_SCOPES, scope) ?? [])),
]

const parseEditScopes = (value: unknown): readonly RecurringScope[] | undefined =>
  unlessEmpty(scopesIn(recordOf(value).edit))

/**
 * Keeps an empty list, which means that the server accepts no scope. A list that contains only unknown words is
 * ignored.
 */
const parseActionScopes = (value: unknown): EventCapabilities['supportedScopes'] => {
  const row = recordOf(value)
  const entries = SCOPED_ACTIONS.flatMap(action => {
    const list = row[action]
    // A value that is not an array says nothing about the action, so it must not turn into an
    // empty list, which would mean a refusal.
    if (!Array.isArray(list)) return []
    const scopes = scopesIn(list)
    // For { rsvp: [], cancel: ["some"] } the first entry stays as an empty list, and the second is
    // dropped because its only word is unknown.
    return scopes.length > 0 || list.length === 0 ? [[action, scopes] as const] : []
  })
  return entries.length > 0 ? Object.fromEntries(entries) : undefined
}

/**
 * Filtering the known keys, and not the received ones, gives each permission at most once and in
 * the order of GUEST_PERMISSION_KEYS. An empty array stays empty; anything but an array gives
 * undefined.
 */
const parseGuestPermissionKeys = (value: unknown): readonly GuestPermissionKey[] | undefined =>
  Array.isArray(value)
    ? GUEST_PERMISSION_KEYS.filter(key => value.includes(GUEST_PERMISSION_WIRE_KEYS[key]))
    : undefined

/**
 * A rule without a known frequency gives null, which omitUndefined leaves in the event, so
 * recurrenceRule is present there even without a rule.
 */
export const parseRecurrenceRule = (value: unknown): RecurrenceRule | null => {
  const row = recordOf(value)
  const frequency = wordOf(FREQUENCIES, row.frequency)
  if (!frequency) return null
  const weekdays = wireList(row.weekdays).flatMap(day => wordOf(WEEKDAY_CODES, day) ?? [])
  // An index such as "second" needs exactly one weekday to refer to. With TU and MO the index is
  // dropped, and both weekdays stay.
  const isRelative = (frequency === 'monthly' || frequency === 'yearly') && weekdays.length === 1
  // An interval of 0 becomes 1 and one of 2.5 becomes 2, whereas a count of 0 is left out. Only
  // the first ten characters of "until" are kept, which is the date.
  return omitUndefined({
    frequency,
    interval: countOf(row.interval) ?? 1,
    weekdays: unlessEmpty(weekdays),
    until: filledText(row.until)?.slice(0, 10),
    count: countOf(row.count),
    index: isRelative ? wordOf(['first', 'second', 'third', 'fourth', 'last'], row.index) : undefined,
  })
}

/** Returns a whole number from 1, or nothing. */
const countOf = (value: unknown): number | undefined => {
  // Anything that is not a finite number counts as 0 and so gives undefined. A value of 0.9 is cut
  // to 0 and ends the same way.
  const number = Math.trunc(finiteNumber(value) ?? 0)
  return number >= 1 ? number : undefined
}

export const parseEventReminder = (value: unknown): EventReminder | undefined => {
  const { mode, minutes_before: minutes } = recordOf(value)
  if (mode === 'default' || mode === 'none') return { mode }
  // The comparison is strict, so the minutes have to be a number that equals one of the options.
  // Nothing is rounded to the nearest option.
  const minutesBefore = REMINDER_MINUTE_OPTIONS.find(option => option === minutes)
  // A custom reminder with other minutes gives undefined, which lets parseCalendarEvent go on to
  // its second reminder field.
  return mode === 'custom' && minutesBefore !== undefined ? { mode, minutesBefore } : undefined
}

/**
 * Returns how many meetings were declined. A count that is not a whole number is rounded down; anything below 1 reads
 * as 0.
 */
export const declinedCountOf = (value: unknown): number => countOf(value) ?? 0

/**
 * An empty record still gives a full result, with nulls, false and a count of 0. Only a value that
 * is no record gives null.
 */
export const parseOutOfOffice = (value: unknown): OutOfOfficeInfo | null =>
  isRecord(value)
    ? {
        autoDecline: wordOf(['none', 'new', 'all'] as const, value.auto_decline) ?? null,
        declineMessage: filledText(value.decline_message) ?? null,
        allDay: value.all_day === true,
        declineHandledBy:
          wordOf(['provider', 'vedovud', 'paused'] as const, value.decline_handled_by) ?? null,
        declinedCount: declinedCountOf(value.declined_count),
        baselineComplete: value.baseline_complete === true,
      }
    : null
