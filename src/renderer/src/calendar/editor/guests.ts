import { bareAddressOf } from '#shared/mail/addresses.ts'
import type { AttendeeInput } from '#shared/types/calendar-event.ts'

/** Normalises a guest for comparisons. Empty for a guest without an address. */
export const normalizeAttendeeEmail = (attendee: AttendeeInput): string =>
  bareAddressOf(typeof attendee === 'string' ? attendee : attendee.email)

/**
 * Splits the text of the guest field into entries, including names that still lack an address. Entries contain no
 * commas. A guest who was added twice is listed once, since the calendar would send two invitations.
 */
export const splitGuests = (attendees: string): readonly string[] => {
  const entries = attendees
    .split(',')
    .map(entry => entry.trim())
    .filter(Boolean)
  const keys = entries.map(entry => normalizeAttendeeEmail(entry) || entry)
  return entries.filter((_, index) => keys.indexOf(keys[index] ?? '') === index)
}
