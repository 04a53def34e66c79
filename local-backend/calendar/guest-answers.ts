// Records who comes to a meeting: the answers of its guests and of the calendar's owner.

import { sameEmail } from '#shared/mail/addresses.ts'
import type { InvitationAnswer } from '#shared/types/calendar-event.ts'
import { calendarRefusal } from './calendar-refusal.ts'
import type { CalendarContext, Calendars } from './calendars.ts'
import { changeEvent } from './event-changes.ts'
import { ownGuest } from './event-record.ts'
import { FILE_RESPONSES } from './meeting-file.ts'
import { changedDatesOf, spanOf, wholeEvent } from './occurrences.ts'
import type { Guest, Occurrence } from './records.ts'

/**
 * The address is left out because it identifies the guest and must stay the same.
 */
type ChangedGuest = Partial<Omit<Guest, 'address'>>

const withGuest = (guests: readonly Guest[], address: string, change: ChangedGuest): readonly Guest[] =>
  guests.map(guest => (sameEmail(guest.address, address) ? { ...guest, ...change } : guest))

/** Changes what is known of a guest. A change for a series also applies to dates with guests of their own. */
export const updateGuest = (
  calendars: Calendars,
  occurrence: Occurrence,
  address: string,
  change: ChangedGuest,
): void => {
  const { event, guests, originalStart } = occurrence
  // One date goes through changeEvent, so the new list applies to this date and not to the series.
  if (originalStart !== undefined) {
    changeEvent(calendars, occurrence, { guests: withGuest(guests, address, change) }, 'single')
    return
  }
  // An exception with its own guest list does not follow the list of the series, so the change is
  // repeated in it. The others are kept as they are.
  const exceptions = Object.entries(event.exceptions).map(([start, exception]) => [
    start,
    exception?.guests ? { ...exception, guests: withGuest(exception.guests, address, change) } : exception,
  ])
  calendars.put({
    ...event,
    guests: withGuest(event.guests, address, change),
    revision: event.revision + 1,
    exceptions: Object.fromEntries(exceptions),
  })
}

/**
 * Does not look for the address in the list, so the caller has to know that the guest is new.
 */
export const addGuest = (calendars: Calendars, occurrence: Occurrence, guest: Guest): void => {
  const guests = [...occurrence.guests, guest]
  changeEvent(calendars, occurrence, { guests }, 'single')
}

/** Records the answer of the calendar's owner, also on the messages about the meeting. Sends no mail. */
export const recordOwnAnswer = (
  { calendars }: CalendarContext,
  occurrence: Occurrence,
  response: InvitationAnswer,
  scope: 'single' | 'all',
) => {
  const { event, originalStart } = occurrence
  const guest = ownGuest(calendars, occurrence)
  if (!guest) throw calendarRefusal(400, 'forbidden', 'Only guests can answer an invitation')
  // A meeting that does not repeat has no originalStart, so even with scope 'single' the answer
  // counts for the whole event.
  const answersDate = originalStart !== undefined && scope === 'single'
  const answered = answersDate ? occurrence : wholeEvent(event)
  updateGuest(calendars, answered, guest.address, { response })

  const mailbox = calendars.mailboxOf(event)
  const status = FILE_RESPONSES[response]
  for (const { id, invitation } of mailbox.messages) {
    if (invitation?.uid !== event.uid) continue
    // An answer for the whole event clears the answers for single dates on its messages, which
    // would otherwise still show an older one. An answer for one date only marks the messages
    // whose start equals that of the occurrence.
    if (!answersDate && !event.dateInSeries)
      mailbox.updateInvitation(id, { response: status, occurrenceResponse: undefined })
    else if (invitation.isOccurrence && invitation.startsAt === spanOf(occurrence).startMs)
      mailbox.updateInvitation(id, { occurrenceResponse: status })
  }
  const changedDates = answersDate ? [] : changedDatesOf(event)
  // Reads the occurrence again, because the one from before does not contain the new answer.
  return { answered: calendars.get(answered.id), answersDate, changedDates }
}
