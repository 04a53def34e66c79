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
import { noteGuest, noteOwnAnswer } from './guest-answers.ts'
import { proposeToOrganizer, replyFileOf, tellOrganizer } from './meeting-mail.ts'
import { createEvent } from './new-event.ts'
import { clockTimeOf, dateIdAt, spanOf, wholeEvent } from './occurrences.ts'
import { dateOf, enterInvitation, meetingFileOf, takeMailAbout, withoutPeople } from './received-mail.ts'
import type { Occurrence, StoredEvent } from './records.ts'
import { FIRST_DATE_ALONE } from './repetition.ts'

export const invitationWrites = (context: CalendarContext) => {
  const { store, calendars } = context

  const answer = (occurrence: Occurrence, response: InvitationAnswer, scope: 'single' | 'all') => {
    // From now on it is the user's own word.
    if (occurrence.declinedBy) changeEvent(calendars, occurrence, { declinedBy: undefined }, scope)
    return noteOwnAnswer(context, calendars.get(occurrence.id), response, scope)
  }

  return {
    respondEvent(id: string, platform: string, { response, scope: asked, comment }: Rsvp) {
      const occurrence = calendars.get(id, platform)
      const scope = asked ?? (calendars.invitedSeries.has(id) ? 'all' : 'single')
      const { answered, answersDate, changedDates } = answer(occurrence, response, scope)
      tellOrganizer(context, answered, response, comment)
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
     * For an answer that was given on a message, which also takes it to the organiser. Gives the file for that; none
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
      // Whoever has taken it out of the calendar wants to come after all.
      if (response !== 'declined' && !findAsked()) takeMailAbout(context, mailbox, uid)
      const occurrence = findAsked()
      if (!occurrence || !ownGuest(calendars, occurrence)) return []
      const { answered } = answer(occurrence, response, scope)
      return [attachCalendarFile(replyFileOf(context, answered, response, comment))]
    },

    /** The meeting of an invitation, or the one date that it is about. Who has single dates lacks the series. */
    findEntered({ accountId }: Mailbox, { uid, dateInSeries }: SampleInvitation): Occurrence | undefined {
      const event = calendars.findMeeting(accountId, uid)
      if (dateInSeries !== undefined)
        return event && dateOf(context, event, new Date(dateInSeries).toISOString())
      return event && !holdsSingleDates(event) ? wholeEvent(event) : undefined
    },

    /** A copy without guests, of a meeting to which the mailbox itself was not invited. */
    importMeeting(
      mailbox: Mailbox,
      message: SampleMessage,
      { uid, summary, location, startsAt, endsAt }: SampleInvitation,
    ): string {
      const file = meetingFileOf(message)
      if (file?.record.start_time) {
        // Other dates of its series, which were copied before.
        const known = calendars.findMeeting(mailbox.accountId, uid)
        enterInvitation(context, mailbox, message, file, known, withoutPeople)
        // It may have been moved or called off since.
        takeMailAbout(context, mailbox, uid, message)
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
      noteGuest(calendars, answered, guest.address, {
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
        tellOrganizer(context, answered, 'tentative', [times, message].filter(Boolean).join('\n'))
      }
      return { delivery: isNative ? 'native' : 'comment' }
    },

    /** The organiser has accepted one by moving the meeting there. */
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

/** Their mail has no count for the series. */
const holdsSingleDates = ({ dateInSeries, rule, letter }: StoredEvent): boolean =>
  letter?.sequence === undefined && (dateInSeries !== undefined || rule === FIRST_DATE_ALONE)
