import { bareAddressOf } from '#shared/mail/addresses.ts'
import type { AttendeeInput } from '#shared/types/calendar-event.ts'

/** The form in which guests are compared; empty for one without an address. */
export const normalizeAttendeeEmail = (attendee: AttendeeInput): string =>
  bareAddressOf(typeof attendee === 'string' ? attendee : attendee.email)

/**
 * The entries of the field for guests, also names that still lack an address. No entry holds a comma. Whoever was added
 * twice is one guest: the calendar would invite both.
 */
export const splitGuests = (attendees: string): readonly string[] => {
  const entries = attendees
    .split(',')
    .map(entry => entry.trim())
    .filter(Boolean)
  const keys = entries.map(entry => normalizeAttendeeEmail(entry) || entry)
  return entries.filter((_, index) => keys.indexOf(keys[index] ?? '') === index)
}
