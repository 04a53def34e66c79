/*
 * Turns the invitation of a message into the fields of the mail API. If the invitation carries a
 * record read from a calendar file, that record is kept and the user's own state is laid over it.
 * Otherwise the record is built from the sender and recipients of the message.
 */
import { sameEmail } from '#shared/mail/addresses.ts'
import { eventIdOf } from '../calendar/event-ids.ts'
import type { SampleContact, SampleMessage } from '../sample/records.ts'
import type { Mailbox } from './mailbox.ts'

/** The answers of the other guests. */
const GUEST_ANSWERS = ['ACCEPTED', 'ACCEPTED', 'TENTATIVE', 'NEEDS-ACTION'] as const

/** Describes the meeting of a message as the mail API sends it. */
export const invitationRecord = (
  { invitation, from, to }: SampleMessage,
  { owner, accountId, provider }: Mailbox,
) => {
  if (!invitation) return null
  const { method = 'REQUEST', startsAt, endsAt, originalStartsAt, response, record } = invitation
  const timeOf = (ms: number) => new Date(ms).toISOString()
  // For IMAP, `event_id` stays undefined until a copy of the event exists.
  const eventId = provider === 'imap' ? undefined : eventIdOf(accountId, invitation.uid)
  // A moved meeting keeps its length: if 10:00 to 10:30 was first at 9:00, its original end is
  // 9:30.
  const ownFields = {
    user_response_status: response,
    occurrence_response_status: invitation.occurrenceResponse,
    calendar_copy_added: invitation.copyEventId !== undefined,
    event_id: invitation.copyEventId ?? eventId,
    ...(originalStartsAt !== undefined && {
      original_start_time: timeOf(originalStartsAt),
      original_end_time: timeOf(originalStartsAt + endsAt - startsAt),
    }),
  }
  if (record) {
    // Without a response, the file's own status stands.
    const attendees = record.attendees.map(attendee =>
      response && sameEmail(attendee.email, owner.address) ? { ...attendee, status: response } : attendee,
    )
    return { ...record, attendees, ...ownFields }
  }
  const isCounter = method === 'COUNTER'
  // A counter-proposal travels from a guest to the organizer, so the roles are swapped.
  const [organizer, guests] = isCounter ? [owner, [from]] : [from, to]
  const statusOf = ({ address }: SampleContact, index: number) => {
    if (isCounter) return 'TENTATIVE'
    // Answers depend on the position, so they stay the same between calls; the fifth guest starts
    // the list again.
    return address === owner.address
      ? (response ?? 'NEEDS-ACTION')
      : GUEST_ANSWERS[index % GUEST_ANSWERS.length]
  }
  return {
    uid: invitation.uid,
    method,
    summary: invitation.summary,
    start_time: timeOf(startsAt),
    end_time: timeOf(endsAt),
    timezone: 'UTC',
    location: invitation.location || null,
    organizer: { email: organizer.address, name: organizer.name, status: 'ACCEPTED', is_organizer: true },
    attendees: guests.map((guest, index) => ({
      email: guest.address,
      name: guest.name,
      status: statusOf(guest, index),
    })),
    responder: isCounter ? { email: from.address, name: from.name, status: 'TENTATIVE' } : null,
    sequence: 0,
    status: method === 'CANCEL' ? 'CANCELLED' : 'CONFIRMED',
    recurrence: invitation.isOccurrence ? 'weekly' : 'none',
    ...ownFields,
  }
}
