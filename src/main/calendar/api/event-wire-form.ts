// Writes the parts of an event in the form that the server expects.

import { REMINDER_MINUTE_OPTIONS } from '#shared/calendar/constants.ts'
import { GUEST_PERMISSION_KEYS, type GuestPermissionKey } from '#shared/calendar/guest-permissions.ts'
import { omitUndefined, type WireRecord } from '#shared/read-fields.ts'
import type {
  AttendeeInput,
  CalendarEvent,
  EventReminder,
  RecurrenceInput,
  UpdateEventParams,
} from '#shared/types/calendar-event.ts'

export const GUEST_PERMISSION_WIRE_KEYS = {
  guestsCanModify: 'guests_can_modify',
  guestsCanInviteOthers: 'guests_can_invite_others',
  guestsCanSeeOtherGuests: 'guests_can_see_other_guests',
} as const satisfies Readonly<Record<GuestPermissionKey, string>>

export const guestPermissionsForWire = (
  permissions: Partial<Record<GuestPermissionKey, boolean>> = {},
): WireRecord =>
  omitUndefined(
    Object.fromEntries(GUEST_PERMISSION_KEYS.map(key => [GUEST_PERMISSION_WIRE_KEYS[key], permissions[key]])),
  )

/** The settings that are written in the same way for a new event and for a change. */
export const settingsForWire = ({
  reminder,
  ...permissions
}: Pick<CalendarEvent, 'reminder' | GuestPermissionKey>): WireRecord =>
  omitUndefined({ reminder: reminder && _reminderBody(reminder), ...guestPermissionsForWire(permissions) })

/** Writes guests as plain addresses, unless one of them is optional. */
export const attendeesForWire = (attendees: readonly AttendeeInput[] = []): readonly unknown[] => {
  const people = attendees.map(entry =>
    typeof entry === 'string'
      ? { email: entry, optional: false }
      : { email: entry.email, optional: entry.optional === true },
  )
  return people.some(({ optional }) => optional) ? people : people.map(({ email }) => email)
}

/** Writes a repetition. The server refuses weekdays, an index or two ends where the pattern does not use them. */
export const _recurrenceBody = (recurrence: RecurrenceInput): unknown => {
  if (typeof recurrence === 'string') return recurrence
  const { frequency, interval, weekdays = [], index, count, until } = recurrence
  const isRelative =
    Boolean(index) && (frequency === 'monthly' || frequency === 'yearly') && weekdays.length === 1
  const occurrences = Math.trunc(count ?? 0)
  return omitUndefined({
    frequency,
    interval: Math.max(1, Math.trunc(interval || 1)),
    weekdays: weekdays.length > 0 && (frequency === 'weekly' || isRelative) ? weekdays : undefined,
    index: isRelative ? index : undefined,
    count: occurrences >= 1 ? occurrences : undefined,
    until: occurrences >= 1 ? undefined : until || undefined,
  })
}

/** Writes a reminder. A lead time that the server would refuse becomes the user's default. */
export const _reminderBody = (reminder: EventReminder): WireRecord => {
  if (reminder.mode === 'custom' && REMINDER_MINUTE_OPTIONS.includes(reminder.minutesBefore))
    return { mode: 'custom', minutes_before: reminder.minutesBefore }
  return { mode: reminder.mode === 'none' ? 'none' : 'default' }
}

/**
 * Writes the changed settings of an out-of-office event. Without a message the old one stays; null or an empty one
 * clears it.
 */
export const oooUpdateFieldsForWire = ({
  oooAutoDecline,
  oooDeclineMessage,
  oooAllDay,
}: UpdateEventParams): WireRecord =>
  omitUndefined({
    ooo_auto_decline: ['none', 'new', 'all'].find(mode => mode === oooAutoDecline),
    ooo_decline_message: oooDeclineMessage === undefined ? undefined : oooDeclineMessage?.trim() || null,
    all_day: typeof oooAllDay === 'boolean' ? oooAllDay : undefined,
  })

/** Describes a repetition for the log, which must contain nothing that the user has written. */
export const _recurrenceLogValue = (recurrence: RecurrenceInput | null | undefined): string => {
  if (recurrence === undefined) return 'keep'
  if (recurrence === null) return 'clear'
  if (typeof recurrence === 'string') return `preset-${recurrence}`
  const { frequency, interval, weekdays = [], until } = recurrence
  return [frequency, String(interval), weekdays.join(','), until && 'until'].filter(Boolean).join('/')
}
