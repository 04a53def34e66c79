// Creates, changes, deletes and forwards events, and mails the changes to the guests.

import { sameEmail } from '#shared/mail/addresses.ts'
import { plainToHtml } from '#shared/mail/plain-html.ts'
import type { RecurringScope } from '#shared/types/calendar-event.ts'
import { calendarRefusal } from './calendar-refusal.ts'
import type { CalendarContext } from './calendars.ts'
import { changeEvent, type EventChanges, removeDate, withoutProposals } from './event-changes.ts'
import { addressOf, nameOf, readChanges, readOutOfOffice } from './event-input.ts'
import { eventRecord, readOnlyReasonOf, roleIn } from './event-record.ts'
import type { Attendee, Cancellation, EventUpdate, Forward, NewEvent, UpdateQuery } from './event-shapes.ts'
import { mailGuests } from './meeting-mail.ts'
import { createEvent } from './new-event.ts'
import { changedDatesOf, wholeEvent } from './occurrences.ts'
import { declineExistingMeetings } from './out-of-office.ts'
import type { CalendarOwner, CalendarRecord, Guest, Occurrence, StoredEvent } from './records.ts'

/** Fields that are private to each user. They can be changed in somebody else's meeting too. */
const PERSONAL: readonly string[] = ['reminder', 'colorId', 'isFree'] satisfies (keyof EventChanges)[]

/**
 * Keeps the guests whose address is not among the others, in their order and with their own
 * answers. Swapping the arguments turns "who has left" into "who is new".
 */
const without = (guests: readonly Guest[], others: readonly Guest[]): Guest[] =>
  guests.filter(({ address }) => !others.some(other => sameEmail(other.address, address)))

/** Lists the guests who are invited to this date but not to its series. */
const guestsOfDateAlone = ({ guests, event }: Occurrence): Guest[] => without(guests, event.guests)

/**
 * Identifies the content of a new event. A proposal that is accepted with one click and the same one from its
 * form are equal here, although the form adds a reminder and sends HTML.
 */
const contentOf = (asked: NewEvent, calendar: CalendarRecord, changes: EventChanges): string => {
  // The defaults make a missing description equal to an empty one, and a missing isOptional below
  // equal to false. The online meeting is compared by what was asked for, not by the value in
  // changes. The result is compared as text, so the order of the guests counts too.
  const { description = '', descriptionFormat, guests = [], reminder: _, meeting: __, ...fields } = changes
  return JSON.stringify([
    calendar.id,
    fields,
    descriptionFormat === 'html' ? description : plainToHtml(description),
    guests.map(({ address, isOptional = false }) => [address.toLowerCase(), isOptional]),
    [asked.add_online_meeting, asked.online_meeting_provider],
    asked.event_type && readOutOfOffice(asked),
  ])
}

/**
 * The methods share the calendars of the context. Each looks up its event or calendar first, and
 * the refusals thrown here come before the first write, so such a request leaves the calendar as
 * it was. Mail follows the write, because it describes the stored result.
 */
export const eventWrites = (context: CalendarContext) => {
  const { store, calendars } = context

  const resultOf = (occurrence: Occurrence) => ({
    event_id: occurrence.id,
    event: eventRecord(context, occurrence),
  })

  const writableCalendar = (owner: CalendarOwner, calendarId: string): CalendarRecord => {
    const calendar = calendars.findCalendar(owner, calendarId)
    if (!calendar) throw calendarRefusal(404, 'not_found', 'There is no such calendar')
    if (calendar.access === 'reader')
      throw calendarRefusal(403, 'read_only_calendar', 'This calendar can only be read')
    return calendar
  }

  /** Returns the event that a request wants to change. Refuses a client that has seen an older state. */
  const getForWrite = (id: string, platform: string, etag?: string): Occurrence => {
    const occurrence = calendars.get(id, platform)
    const reason = readOnlyReasonOf(calendars, occurrence)
    // Only this reason stops a write here. What a guest may change in somebody else's meeting is
    // decided later, by assertMayChange and the role checks.
    if (reason === 'read_only_calendar') throw calendarRefusal(403, reason, 'This calendar can only be read')
    // A request without an etag is not compared, so it overwrites whatever is there.
    if (etag && etag !== occurrence.etag)
      throw calendarRefusal(409, 'conflict', 'The event has changed in the meantime')
    return occurrence
  }

  const assertScope = ({ event }: Occurrence, scope: RecurringScope): void => {
    if (scope === 'following' && calendars.ownerOf(event).provider === 'outlook')
      throw calendarRefusal(422, 'scope_unsupported', 'Outlook changes one date or all of them')
  }

  const assertMayChange = (occurrence: Occurrence, changes: EventChanges): void => {
    // This comes before the question of roles, so even a new reminder is refused for a cancelled
    // meeting.
    if (occurrence.status === 'cancelled')
      throw calendarRefusal(409, 'cancelled', 'This meeting is cancelled')
    const isOthers = roleIn(calendars, occurrence) === 'invitee' && !occurrence.permissions.guestsCanModify
    // One field outside PERSONAL refuses the whole request: an invitee may send a reminder, but
    // not a reminder with a title. Names count even when their value is undefined, so changes must
    // not contain fields that were not asked for.
    if (isOthers && Object.keys(changes).some(name => !PERSONAL.includes(name)))
      throw calendarRefusal(403, 'not_organizer', 'Only the organiser can change this meeting')
  }

  /** Sends the changed meeting to its guests, and a cancellation to those who are no longer invited. */
  const mailAllGuests = (changed: Occurrence, guestsBefore: readonly Guest[] = []): void => {
    // If the guests were a and b and are now b and c, a gets the cancellation while b and c get
    // the request.
    mailGuests(context, changed, 'CANCEL', without(guestsBefore, changed.guests))
    mailGuests(context, changed, 'REQUEST', changed.guests)
  }

  /** Sends a cancellation to guests who were only invited to single dates and no longer are. */
  const cancelDates = (before: StoredEvent, comment?: string): void => {
    // The dates come from the event as it was, but the guests are looked up in the calendar as it
    // is now. So this has to run after the change is stored. A date that no longer exists has no
    // guests left, and all its own guests get the cancellation.
    for (const date of changedDatesOf(before)) {
      const guests = calendars.find(date.id)?.guests ?? []
      mailGuests(context, date, 'CANCEL', without(guestsOfDateAlone(date), guests), comment)
    }
  }

  const mailChange = (before: Occurrence, after: Occurrence, scope: RecurringScope): void => {
    if (scope === 'single') {
      mailAllGuests(after, before.guests)
      return
    }
    // Compares with the guests of the series, not with before.guests, which updateEvent may have
    // extended with guests of a single date. Those are handled by cancelDates and the loop below.
    mailAllGuests(wholeEvent(after.event), before.event.guests)
    cancelDates(before.event)
    for (const date of changedDatesOf(after.event))
      mailGuests(context, date, 'REQUEST', guestsOfDateAlone(date))
    // The series was split: the guests are also told of its remaining part.
    if (before.event.id !== after.event.id) {
      const rest = calendars.get(before.event.id)
      mailGuests(context, rest, 'REQUEST', rest.guests)
    }
  }

  return {
    createEvent(asked: NewEvent) {
      const draft = calendars.drafts.get(asked.draft_id ?? '')
      // When the event of the draft has been deleted since, nothing is found and the draft is
      // saved like a new one.
      const earlier = draft && calendars.find(draft.eventId)
      const calendarId = asked.calendar_id || 'primary'
      const owner = calendars.ownerAt(asked.platform, calendarId, asked.account_email)
      const calendar = writableCalendar(owner, calendarId)
      const changes = readChanges(store, owner, asked)
      const content = contentOf(asked, calendar, changes)
      const { rule, start, timeZone, ...fields } = changes
      // The reminder is not part of contentOf, so a repeated request with equal content can still
      // bring a different one. It is then the only thing applied to the saved event.
      const { reminder } = fields
      // This draft was saved before: later changes stay, and the guests are not invited again.
      if (earlier && draft?.content === content)
        return resultOf(reminder ? changeEvent(calendars, earlier, { reminder }, 'all') : earlier)
      // This must stay ahead of the removal below. Otherwise a retry without a time would delete
      // the earlier event and put nothing in its place.
      if (!start || !timeZone) throw calendarRefusal(422, 'invalid_event', 'The event has no time')
      // The answer to the first attempt was lost, and the user has changed the draft before trying again.
      if (earlier) calendars.remove(earlier.event.id)
      // A replacement keeps the uid, so calendars that received the first version recognise the
      // same meeting, and its sequence goes up, for example from 0 to 1, to mark it as newer. An
      // organiser is only set when there are guests.
      const event = createEvent(calendars, owner, {
        ...fields,
        ...(earlier && {
          uid: earlier.event.uid,
          sequence: earlier.event.sequence + 1,
          revision: earlier.event.revision + 1,
        }),
        start,
        timeZone,
        calendarId: calendar.id,
        ...(rule && { rule }),
        ...(fields.guests?.length && { organizer: owner.owner }),
        ...(asked.event_type && { outOfOffice: readOutOfOffice(asked) }),
      })
      // The draft now points to the latest event and content, so another attempt with the same
      // content ends at the early return above.
      if (asked.draft_id) calendars.drafts.set(asked.draft_id, { eventId: event.id, content })
      const created = wholeEvent(event)
      // Guests of the first attempt who are missing from the new one get a cancellation.
      if (asked.send_updates !== 'none') mailAllGuests(created, earlier?.guests)
      declineExistingMeetings(context, created)
      return resultOf(calendars.get(event.id))
    },

    updateEvent(
      id: string,
      { platform, edit_scope: scope, send_updates: updates }: UpdateQuery,
      asked: EventUpdate,
    ) {
      const present = getForWrite(id, platform, asked.etag)
      // An answer to this date alone does not count for the others. Guests of this date alone can be removed,
      // and guests who were removed from it can be added again.
      const { add = [], remove = [] } = asked.attendee_changes ?? {}
      const isAmong = (people: readonly Attendee[]) => (guest: Guest) =>
        people.some(person => sameEmail(addressOf(person), guest.address))
      // These guests are unknown to the series, so a change for more than one date would not find
      // them unless they are added to the list below.
      const leaving = guestsOfDateAlone(present).filter(isAmong(remove))
      const returning =
        scope === 'single' ? [] : without(present.event.guests, present.guests).filter(isAmong(add))
      // Suppose the series has guests a and b, this date has a and c, and the request for all
      // dates adds b and removes c. Then c is leaving, b is returning, and the list here becomes
      // a, b, c.
      const before =
        scope === 'single' ? present : { ...present, guests: [...present.event.guests, ...leaving] }
      assertScope(before, scope)
      const owner = calendars.ownerOf(before.event)
      const calendar = asked.calendar_id ? writableCalendar(owner, asked.calendar_id) : undefined
      // Returning guests are already in before.guests, so the list is entered as a change in case
      // readChanges sees none; a list from readChanges replaces it. Naming the present calendar
      // again is not a move.
      const changes: EventChanges = {
        ...(returning.length > 0 && { guests: before.guests }),
        ...readChanges(store, owner, asked, before),
        ...(calendar && calendar.id !== before.event.calendarId && { calendarId: calendar.id }),
      }
      assertMayChange(before, changes)
      // An occurrence without originalStart stands for the whole event. A meeting that does not
      // repeat can therefore get a rule or change calendars under the default scope 'single'.
      const isOneDate = scope === 'single' && before.originalStart !== undefined
      if (isOneDate && (changes.rule !== undefined || changes.calendarId))
        throw calendarRefusal(422, 'scope_unsupported', 'One date alone can neither repeat nor move away')
      // Returning guests are taken out of the starting state, so that they appear as additions
      // compared with changes.guests. A new start drops the guests' proposals, which were made for
      // the old time; this guest list comes after the spread of changes and so replaces theirs.
      // The first guests make the owner the organiser.
      const after = changeEvent(
        calendars,
        { ...before, guests: without(before.guests, returning) },
        {
          ...changes,
          ...(changes.start &&
            before.guests.length > 0 && { guests: withoutProposals(changes.guests ?? before.guests) }),
          ...(changes.guests?.length && !before.organizer && { organizer: owner.owner }),
        },
        scope,
      )
      const concernsGuests = Object.keys(changes).some(name => !PERSONAL.includes(name))
      // An invitee who is allowed to modify the meeting gets the change stored, but mails nobody.
      // Changes of personal fields alone send nothing either.
      if (concernsGuests && updates !== 'none' && roleIn(calendars, before) !== 'invitee')
        mailChange(before, after, isOneDate ? 'single' : 'all')
      declineExistingMeetings(context, after, before)
      return resultOf(calendars.get(after.id))
    },

    deleteEvent(id: string, platform: string, scope: RecurringScope, etag?: string) {
      const occurrence = getForWrite(id, platform, etag)
      assertScope(occurrence, scope)
      removeDate(calendars, occurrence, scope)
    },

    /** Cancels the meeting for all guests. */
    cancelEvent(id: string, platform: string, { scope, etag, send_updates: updates, comment }: Cancellation) {
      const occurrence = getForWrite(id, platform, etag)
      assertScope(occurrence, scope)
      // This asks for exactly the organiser, so an event in any other role is refused. The check
      // in forwardEvent is wider and only excludes invitees.
      if (roleIn(calendars, occurrence) !== 'organizer')
        throw calendarRefusal(403, 'not_organizer', 'Only the organiser can cancel this meeting')
      // The event is kept from before the removal, because the cancellations below need its guests
      // and dates.
      const { event, originalStart } = occurrence
      removeDate(calendars, occurrence, scope)
      // Something is left when only part of a series was removed. The guests then get the
      // shortened series as a request; when nothing is left, they get a cancellation of the whole
      // event.
      const rest = calendars.find(event.id)
      if (updates === 'none') return { comment_delivery: 'none' }
      if (scope === 'single' && originalStart !== undefined)
        mailGuests(context, occurrence, 'CANCEL', occurrence.guests, comment)
      else {
        if (rest) mailGuests(context, rest, 'REQUEST', rest.guests, comment)
        else mailGuests(context, wholeEvent(event), 'CANCEL', event.guests, comment)
        // Guests invited only to single dates are not in event.guests, so the mails above do not
        // reach them.
        cancelDates(event, comment)
      }
      return { comment_delivery: comment ? 'sent' : 'none' }
    },

    forwardEvent(id: string, platform: string, { recipients, comment, scope }: Forward) {
      const asked = calendars.get(id, platform)
      const occurrence = scope === 'all' ? wholeEvent(asked.event) : asked
      const isOrganizer = roleIn(calendars, occurrence) !== 'invitee'
      if (!isOrganizer && !occurrence.permissions.guestsCanInviteOthers)
        throw calendarRefusal(403, 'forward_not_allowed', 'The organiser does not let guests invite others')
      const people = recipients.map(({ email: address }) => ({ name: nameOf(store, address), address }))
      // With guests a and b and recipients b and c, only c is added and mailed.
      const added = people.filter(
        ({ address }) => !occurrence.guests.some(guest => sameEmail(guest.address, address)),
      )
      if (added.length === 0) return { ...resultOf(asked), effect: 'already_invited' }
      const guests = [
        ...occurrence.guests,
        ...added.map((person): Guest => ({ ...person, response: 'needsAction' })),
      ]
      // An invitee's scope has no effect: the meeting is only mailed on. The longer guest list
      // goes into the mail and is not stored.
      if (!scope || !isOrganizer) {
        // The new recipients are named as guests, otherwise the meeting would not enter their calendars.
        mailGuests(context, { ...occurrence, guests }, 'REQUEST', added, comment)
        return { ...resultOf(asked), effect: 'invitation_sent' }
      }
      // An event that had no guests may have no organiser yet, so the owner of the calendar
      // becomes it.
      const organizer = occurrence.organizer ?? calendars.ownerOf(occurrence.event).owner
      const after = changeEvent(calendars, occurrence, { guests, organizer }, scope)
      mailGuests(context, after, 'REQUEST', added, comment)
      return { ...resultOf(calendars.get(id)), effect: 'attendees_added' }
    },
  }
}
