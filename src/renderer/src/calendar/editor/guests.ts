import { bareAddressOf } from '#shared/mail/addresses.ts'
import type { AttendeeInput } from '#shared/types/calendar-event.ts'

/** The form in which guests are compared; empty for one without an address. */
export const normalizeAttendeeEmail = (attendee: AttendeeInput): string =>
  bareAddressOf(typeof attendee === 'string' ? attendee : attendee.email)
