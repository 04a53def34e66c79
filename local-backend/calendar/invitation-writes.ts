// Answers invitations, copies meetings from mail into the calendar, and proposes other times.

import { randomUUID } from 'node:crypto'
import { systemTimeZone } from '#shared/calendar/zoned-time.ts'
import type { InvitationAnswer } from '#shared/types/calendar-event.ts'
import { attachCalendarFile } from '../mail/invitation-file.ts'
import type { Mailbox } from '../mail/mailbox.ts'
import type { SampleAttachment, SampleInvitation, SampleMessage } from '../sample/records.ts'
import { calendarRefusal } from './calendar-refusal.ts'
import type { CalendarContext } from './calendars.ts'
import { changeEvent } from './event-changes.ts'
import { eventIdOf } from './event-ids.ts'
import { ownGuest } from './event-record.ts'
import type { Proposal, Rsvp } from './event-shapes.ts'
import { recordOwnAnswer, updateGuest } from './guest-answers.ts'
import { mailOrganizer, proposeToOrganizer, replyFileOf } from './meeting-mail.ts'
import { createEvent } from './new-event.ts'
import { clockTimeOf, dateIdAt, spanOf, wholeEvent } from './occurrences.ts'
import {
  dateOf,
  enterInvitation,
  fieldsWithoutPeople,
  meetingFileOf,
  rereadMailAbout,
} from './received-mail.ts'
import type { Occurrence, StoredEvent } from './records.ts'
import { FIRST_DATE_ALONE } from './repetition.ts'

export const invitationWrites = (context: CalendarContext) => {
  const { store, calendars } = context

  const answer = (occurrence: Occurrence, response: InvitationAnswer, scope: 'single' | 'all') => {
    // The answer is now the user's own and no longer that of an out-of-office block.
    if (occurrence.declinedBy) changeEvent(calendars, occurrence, { declinedBy: undefined }, scope)
    return recordOwnAnswer(context, calendars.get(occurrence.id), response, scope)
  }

  return {
    respondEvent(id: string, platform: string, { response, scope: asked, comment }: Rsvp) {
      const occurrence = calendars.get(id, platform)
      const scope = asked ?? (calendars.invitedSeries.has(id) ? 'all' : 'single')
      const { answered, answersDate, changedDates } = answer(occurrence, response, scope)
      mailOrganizer(context, answered, response, comment)
      return {
        provider_updated: true,
        ...(occurrence.event.rule && {
          applied_scope: answersDate ? 'single' : 'all',
          series_id: occurrence.event.id,
        }),
        ...(!answersDate &&
          occurrence.event.rule && {
            exceptions_answered: changedDates.map(date => ({
              id: date.id,
              start: new Date(spanOf(date).startMs).toISOString(),
            })),
            exceptions_failed: [],
            exceptions_complete: true,
          }),
      }
    },

    /**
     * Records an answer that the user gives by mail. Returns the calendar file for the organiser, or none
     * when the meeting is in no calendar.
     */
    answerByMail(
      mailbox: Mailbox,
      { uid, startsAt, dateInSeries = startsAt }: SampleInvitation,
      response: InvitationAnswer,
      { scope, comment }: Readonly<{ scope: 'single' | 'all'; comment?: string | undefined }>,
    ): readonly SampleAttachment[] {
      const findAsked = () => {
        const event = calendars.findMeeting(mailbox.accountId, uid)
        const isOneDate = Boolean(event?.rule) && scope === 'single'
        return event && calendars.find(isOneDate ? dateIdAt(event, dateInSeries) : event.id)
      }
      // The user has deleted the meeting from the calendar and now wants to come after all.
      if (response !== 'declined' && !findAsked()) rereadMailAbout(context, mailbox, uid)
      const occurrence = findAsked()
      if (!occurrence || !ownGuest(calendars, occurrence)) return []
      const { answered } = answer(occurrence, response, scope)
      return [attachCalendarFile(replyFileOf(context, answered, response, comment))]
    },

    /**
     * Finds the meeting of an invitation in the calendar, or the one date that the invitation is about.
     * Undefined for a series of which the calendar only has single dates.
     */
    findInCalendar({ accountId }: Mailbox, { uid, dateInSeries }: SampleInvitation): Occurrence | undefined {
      const event = calendars.findMeeting(accountId, uid)
      if (dateInSeries !== undefined)
        return event && dateOf(context, event, new Date(dateInSeries).toISOString())
      return event && !hasOnlySingleDates(event) ? wholeEvent(event) : undefined
    },

    /** Copies a meeting into the calendar without its guests, because the mailbox itself was not invited. */
    importMeeting(
      mailbox: Mailbox,
      message: SampleMessage,
      { uid, summary, location, startsAt, endsAt }: SampleInvitation,
    ): string {
      const file = meetingFileOf(message)
      if (file?.record.start_time) {
        // Other dates of the same series may have been copied before.
        const known = calendars.findMeeting(mailbox.accountId, uid)
        enterInvitation(context, mailbox, message, file, known, fieldsWithoutPeople)
        // The meeting may have been moved or cancelled since.
        rereadMailAbout(context, mailbox, uid, message)
        return eventIdOf(mailbox.accountId, uid)
      }
      const timeZone = systemTimeZone()
      const copy = createEvent(calendars, mailbox, {
        uid,
        title: summary,
        location,
        start: clockTimeOf(startsAt, timeZone),
        lengthMs: endsAt - startsAt,
        timeZone,
        letter: { id: message.id, subject: message.subject },
      })
      return copy.id
    },

    proposeNewTime(id: string, platform: string, asked: Proposal) {
      const occurrence = calendars.get(id, platform)
      const { event, timeZone } = occurrence
      const guest = ownGuest(calendars, occurrence)
      if (!guest) throw calendarRefusal(400, 'forbidden', 'Only guests can propose another time')
      const [start, end] = [asked.proposed_start, asked.proposed_end].map(time => new Date(time))
      if (!start || !end || end <= start)
        throw calendarRefusal(422, 'invalid_event', 'The proposal ends before it begins')
      const isNative = platform === 'outlook' && !event.rule
      const message = asked.message ?? undefined
      const { answered } = answer(occurrence, 'tentative', 'single')
      updateGuest(calendars, answered, guest.address, {
        proposedStart: start.toISOString(),
        proposedEnd: end.toISOString(),
      })
      const { startMs, endMs } = spanOf(occurrence)
      const { owner } = calendars.mailboxOf(event)
      calendars.proposals.push({
        id: randomUUID(),
        event_id: id,
        calendar_provider: platform,
        proposed_start: start.toISOString(),
        proposed_end: end.toISOString(),
        original_start: new Date(startMs).toISOString(),
        original_end: new Date(endMs).toISOString(),
        message: asked.message,
        proposer_email: owner.address,
        proposer_name: store.user.name,
        created_at: new Date().toISOString(),
      })
      if (isNative) {
        const wanted = {
          start: clockTimeOf(start.getTime(), timeZone),
          lengthMs: end.getTime() - start.getTime(),
        }
        proposeToOrganizer(context, { ...answered, ...wanted }, message)
      } else {
        const times = `Could it be ${clockTimeOf(start.getTime(), timeZone).replace('T', ' ')} (${timeZone})?`
        mailOrganizer(context, answered, 'tentative', [times, message].filter(Boolean).join('\n'))
      }
      return { delivery: isNative ? 'native' : 'comment' }
    },

    /**
     * Lists the user's proposals for a meeting. One counts as accepted when the organiser has moved the
     * meeting to that time.
     */
    listProposals(id: string) {
      const occurrence = calendars.find(id)
      const start = occurrence && new Date(spanOf(occurrence).startMs).toISOString()
      return calendars.proposals
        .filter(proposal => proposal.event_id === id)
        .map(proposal => ({
          ...proposal,
          status: proposal.proposed_start === start ? 'accepted' : 'pending',
        }))
    },
  }
}

/**
 * Whether the calendar has only single dates of a series. Mail about single dates has no sequence number for
 * the series.
 */
const hasOnlySingleDates = ({ dateInSeries, rule, letter }: StoredEvent): boolean =>
  letter?.sequence === undefined && (dateInSeries !== undefined || rule === FIRST_DATE_ALONE)
