// Sends the mail that organisers and guests get when a calendar changes.

import type { InvitationAnswer } from '#shared/types/calendar-event.ts'
import { replySubject } from '../mail/invitation-answers.ts'
import { attachCalendarFile, readInvitationFile, writeReply } from '../mail/invitation-file.ts'
import { deliver } from '../mail/sending/delivery.ts'
import { contentOf } from '../mail/sending/outgoing.ts'
import { createMessageId } from '../mail/sending/travelling-mail.ts'
import type { SampleContact } from '../sample/records.ts'
import type { CalendarContext } from './calendars.ts'
import { ownGuest } from './event-record.ts'
import { type MeetingMethod, plainDescriptionOf, writeMeetingFile } from './meeting-file.ts'
import type { Occurrence } from './records.ts'

/**
 * `needsAction` is missing because only a given answer is sent.
 */
const REPLY_RESPONSES = { accepted: 'ACCEPTED', tentative: 'TENTATIVE', declined: 'DECLINED' } as const

/**
 * These begin the subjects. A later REQUEST gets different words in `mailGuests`.
 */
const SUBJECTS = {
  REQUEST: 'Invitation',
  CANCEL: 'Cancelled',
  COUNTER: 'New time proposed',
} as const satisfies Record<MeetingMethod, string>

/**
 * `ics` is the finished calendar file. Without a text, the subject also becomes the body.
 */
type Letter = Readonly<{
  to: readonly SampleContact[]
  subject: string
  text?: string | undefined
  ics: string
}>

/**
 * All mail of this module leaves through here. The sender is the owner of the calendar that holds
 * the event, so the same steps serve organisers and guests.
 */
const send = (
  { store, calendars }: CalendarContext,
  { event }: Occurrence,
  { to, subject, text, ics }: Letter,
): void => {
  const { owner: from } = calendars.ownerOf(event)
  const mail = {
    ...contentOf({ body: text || subject, content_type: 'text/plain' }),
    from,
    to,
    cc: [],
    subject,
    messageId: createMessageId(from.address),
    references: [],
    date: Date.now(),
    attachments: [attachCalendarFile(ics)],
    isAutomatic: true,
  }
  // The result is not awaited, so a calendar change does not wait for its mail to arrive.
  void deliver(
    store,
    mail,
    to.map(({ address }) => address),
  )
}

/**
 * An event without a stored organiser is taken to be organised by the owner of its calendar.
 */
const organizerOf = ({ calendars }: CalendarContext, { event, organizer }: Occurrence): SampleContact =>
  organizer ?? calendars.ownerOf(event).owner

/**
 * Sends an invitation, a change or a cancellation to the given people. The text falls back to the
 * description of the meeting, and an empty one to the subject.
 */
export const mailGuests = (
  context: CalendarContext,
  occurrence: Occurrence,
  method: 'REQUEST' | 'CANCEL',
  to: readonly SampleContact[],
  text?: string,
): void => {
  // The owner can be among the guests and should not get mail about their own change. If nobody
  // else is left, nothing is sent.
  const others = to.filter(({ address }) => !context.calendars.isOwn(occurrence.event, address))
  if (others.length === 0) return
  // The sequence number is 0 until the meeting changes, so a REQUEST with a higher one goes to
  // people as a changed invitation.
  const isChange = method === 'REQUEST' && occurrence.event.sequence > 0
  send(context, occurrence, {
    to: others,
    subject: `${isChange ? 'Changed invitation' : SUBJECTS[method]}: ${occurrence.title}`,
    text: text || plainDescriptionOf(occurrence),
    ics: writeMeetingFile(occurrence, organizerOf(context, occurrence), method),
  })
}

/** Writes the calendar file with the answer of the calendar's owner. */
export const replyFileOf = (
  context: CalendarContext,
  occurrence: Occurrence,
  response: InvitationAnswer,
  comment?: string,
): string => {
  // Writes the meeting as an invitation and reads it back, because `writeReply` makes its answer
  // from a file that has been read. The reply thus keeps the UID and, for a single date, its
  // recurrence id.
  const file = readInvitationFile(writeMeetingFile(occurrence, organizerOf(context, occurrence), 'REQUEST'))
  if (!file) throw new Error(`The meeting ${occurrence.id} has no file`)
  const { owner } = context.calendars.ownerOf(occurrence.event)
  // The invitation may have gone to another address of the mailbox.
  const { address } = ownGuest(context.calendars, occurrence) ?? owner
  return writeReply(file, address, REPLY_RESPONSES[response], comment)
}

/**
 * The comment goes both into the mail and into the file, so that a calendar program can show it
 * too.
 */
export const mailOrganizer = (
  context: CalendarContext,
  occurrence: Occurrence,
  response: InvitationAnswer,
  comment?: string,
): void =>
  send(context, occurrence, {
    to: [organizerOf(context, occurrence)],
    subject: replySubject(REPLY_RESPONSES[response], occurrence.title),
    text: comment,
    ics: replyFileOf(context, occurrence, response, comment),
  })

/** Proposes another time to the organiser. `asked` is the meeting with the new time. */
export const proposeToOrganizer = (context: CalendarContext, asked: Occurrence, message?: string): void => {
  // The proposal lists only the proposer, not the other guests. The spread below makes a copy, so
  // the guests of `asked` stay as they were.
  const own = asked.guests.filter(({ address }) => context.calendars.isOwn(asked.event, address))
  const organizer = organizerOf(context, asked)
  send(context, asked, {
    to: [organizer],
    subject: `${SUBJECTS.COUNTER}: ${asked.title}`,
    text: message,
    ics: writeMeetingFile({ ...asked, guests: own }, organizer, 'COUNTER'),
  })
}
