// Other people's calendars. They hold the sample's planned events and the meetings that these people have
// with the user.

import { sameEmail } from '#shared/mail/addresses.ts'
import type { Mailbox } from '../mail/mailbox.ts'
import { type Availability, COLLEAGUES, type ColleagueEvent } from '../sample/calendars/colleagues.ts'
import type { SampleContact } from '../sample/records.ts'
import type { CalendarContext } from './calendars.ts'
import { eventIdOf } from './event-ids.ts'
import { USUAL_EVENT } from './new-event.ts'
import { instantOf, occurrencesWithin, spanOf } from './occurrences.ts'
import { timeOfPlanned } from './planned-time.ts'
import type { Occurrence, StoredEvent } from './records.ts'

export type PersonEvent = Readonly<{
  occurrence: Occurrence
  availability: Availability
  startMs: number
  endMs: number
}>

export type PersonCalendar = Readonly<{
  access: 'full' | 'free_busy' | 'none'
  isThrottled: boolean
  /** Lists the events of a time window, ordered by their start. */
  within(fromMs: number, toMs: number): readonly PersonEvent[]
}>

type PlacedEvent = Readonly<{ event: StoredEvent; availability: Availability }>

export const peopleCalendars = ({ calendars }: CalendarContext) => {
  // The dates are fixed once, so that events do not move at midnight.
  const planned = COLLEAGUES.map(({ person, access, isThrottled = false, events }) => ({
    address: person.address,
    access,
    isThrottled,
    events: events.map(event => placeEvent(person, event)),
  }))

  /** Lists what occupies the user: the events of all calendars that the user can write to. */
  const ownOccurrences = (mailbox: Mailbox, fromMs: number, toMs: number) =>
    calendars.events
      .filter(
        event => event.accountId === mailbox.accountId && calendars.calendarOf(event).access !== 'reader',
      )
      .flatMap(event => occurrencesWithin(event, fromMs, toMs))

  /** Lists the meetings with a person. A meeting that is in several of the user's calendars counts once. */
  const meetingsWith = (address: string, fromMs: number, toMs: number) => {
    const meetings = calendars.events
      .flatMap(event => occurrencesWithin(event, fromMs, toMs))
      .filter(({ organizer, guests }) =>
        [organizer, ...guests].some(person => person && sameEmail(person.address, address)),
      )
      .map(meeting => [`${meeting.event.uid} ${meeting.originalStart}`, meeting] as const)
    return [...new Map(meetings).values()]
  }

  /** Returns a person's calendar, also for the user. Undefined for somebody who is in no directory. */
  return (address: string): PersonCalendar | undefined => {
    const mailbox = calendars.mailboxes.find(({ owner }) => sameEmail(owner.address, address))
    const colleague = planned.find(candidate => sameEmail(candidate.address, address))
    if (!mailbox && !colleague) return undefined
    return {
      access: colleague?.access ?? 'full',
      isThrottled: colleague?.isThrottled ?? false,
      within(fromMs, toMs) {
        const plans = (colleague?.events ?? []).flatMap(({ event, availability }) =>
          occurrencesWithin(event, fromMs, toMs).map(occurrence => addSpan(occurrence, availability)),
        )
        const meetings = mailbox ? ownOccurrences(mailbox, fromMs, toMs) : meetingsWith(address, fromMs, toMs)
        return [...plans, ...meetings.flatMap(meeting => toPersonEvents(meeting, address))].sort(
          (one, other) => one.startMs - other.startMs,
        )
      },
    }
  }
}

const placeEvent = (
  person: SampleContact,
  { title, location = '', availability = 'busy', ...time }: ColleagueEvent,
): PlacedEvent => {
  const id = eventIdOf(person.address, `${title} ${time.workday}`)
  const event: StoredEvent = {
    ...USUAL_EVENT,
    ...timeOfPlanned(time),
    id,
    uid: `${id}@calendar.example`,
    accountId: person.address,
    calendarId: person.address,
    title,
    location,
    organizer: person,
    rule: time.rule,
  }
  return { event, availability }
}

/** Adds the start and the end. All-day events are days of the person's own time zone. */
const addSpan = (occurrence: Occurrence, availability: Availability): PersonEvent => {
  const { isAllDay, start, timeZone, lengthMs } = occurrence
  if (!isAllDay) return { occurrence, availability, ...spanOf(occurrence) }
  const end = String(Temporal.PlainDateTime.from(start).add({ milliseconds: lengthMs }))
  return {
    occurrence,
    availability,
    startMs: instantOf(start, timeZone),
    endMs: instantOf(end, timeZone),
  }
}

/** Returns a meeting as an event of a guest, or nothing when the guest has declined. */
const toPersonEvents = (occurrence: Occurrence, address: string): PersonEvent[] => {
  const { status, guests, outOfOffice, isFree } = occurrence
  const answer = guests.find(guest => sameEmail(guest.address, address))?.response ?? 'accepted'
  if (status === 'cancelled' || answer === 'declined') return []
  if (outOfOffice) return [addSpan(occurrence, 'oof')]
  if (isFree) return [addSpan(occurrence, 'free')]
  return [addSpan(occurrence, answer === 'accepted' ? 'busy' : 'tentative')]
}
