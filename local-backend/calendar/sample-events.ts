// Adds the hand-written sample events to the calendars, with dates relative to now.

import { SCRIPTED_MARK } from '../ai/scripted-text.ts'
import { mailboxes } from '../mail/mailboxes.ts'
import { OFFICE_CALENDARS, OFFICE_EVENTS } from '../sample/calendars/office-calendar.ts'
import type { PlannedCalendar, PlannedEvent } from '../sample/calendars/planned-event.ts'
import { STUDIO_CALENDARS, STUDIO_EVENTS } from '../sample/calendars/studio-calendar.ts'
import type { CalendarContext } from './calendars.ts'
import { changeEvent, removeDate } from './event-changes.ts'
import { createEvent } from './new-event.ts'
import { instantOf, occurrencesWithin, spanOf } from './occurrences.ts'
import { declineExistingMeetings } from './out-of-office.ts'
import { timeOfPlanned } from './planned-time.ts'
import type { Guest, StoredEvent } from './records.ts'

type Mailbox = CalendarContext['calendars']['mailboxes'][number]

const HOUR_MS = 3_600_000
const DAY_MS = 24 * HOUR_MS
/**
 * Handed out in turn by a guest's place in the list, so that a meeting with several guests shows
 * different answers.
 */
const ANSWERS = ['accepted', 'needsAction', 'tentative'] as const

export const enterSampleEvents = (context: CalendarContext): void => {
  const { known } = context.store.of(mailboxes)
  const plans = [
    ['gmail', STUDIO_CALENDARS, STUDIO_EVENTS],
    ['outlook', OFFICE_CALENDARS, OFFICE_EVENTS],
  ] as const
  // A provider without a mailbox is skipped, so the samples can be entered with either of the two
  // accounts alone.
  for (const [provider, calendars, events] of plans) {
    const mailbox = known.find(candidate => candidate.provider === provider)
    if (mailbox) fill(context, mailbox, calendars, events)
  }
}

/**
 * The order of the steps matters. Calendars come first because events refer to them by id.
 * Absences decline meetings only once all events are entered, whatever their place in the plan.
 * Cancelling comes last, so that an absence has already declined a meeting that is then called
 * off.
 */
const fill = (
  context: CalendarContext,
  mailbox: Mailbox,
  plannedCalendars: readonly PlannedCalendar[],
  plannedEvents: readonly PlannedEvent[],
): void => {
  const { calendars } = context
  for (const planned of plannedCalendars)
    calendars.addCalendar(mailbox, { ...planned, id: calendarIdOf(planned.name) })
  const events = plannedEvents.map(planned => enter(context, mailbox, planned))
  for (const event of events) if (event.outOfOffice) declineExistingMeetings(context, calendars.get(event.id))
  // `events` was mapped from `plannedEvents`, so the same index gives the plan and its stored
  // event.
  for (const [index, { isCalledOff }] of plannedEvents.entries()) {
    const event = events[index]
    if (event && isCalledOff)
      changeEvent(calendars, calendars.get(event.id), { status: 'cancelled' }, 'single')
  }
}

/**
 * Turns each run of characters other than a to z into one hyphen: "Site & Team" becomes
 * "site-team". Events find their calendar by the same conversion, so names must differ in their
 * letters.
 */
const calendarIdOf = (name: string): string =>
  `${name.toLowerCase().replace(/[^a-z]+/g, '-')}@group.calendar.example`

const enter = ({ calendars }: CalendarContext, mailbox: Mailbox, planned: PlannedEvent): StoredEvent => {
  // Takes the planning fields out of `rest`, so that they do not end up in the stored event.
  // `timeOfPlanned` reads the time from `planned` itself.
  const { workday, hour, hours = 1, days, calendar, from, guests = [], rule, notes, ...fields } = planned
  const { movedDate, leftOutDate, proposesHoursLater, isCalledOff: _, ...rest } = fields
  const time = timeOfPlanned(planned)
  const startMs = instantOf(time.start, time.timeZone)
  const isMeeting = from !== undefined || guests.length > 0
  // The owner is a guest only when somebody else organizes the meeting, and has then not answered
  // yet. The owner takes place 0, so the first other guest gets the second of `ANSWERS`.
  const people = [...(from ? [mailbox.owner] : []), ...guests]
  const event = createEvent(calendars, mailbox, {
    ...rest,
    ...time,
    ...(calendar && { calendarId: calendarIdOf(calendar) }),
    ...(isMeeting && { organizer: from ?? mailbox.owner }),
    guests: people.map(
      (person, index): Guest => ({
        ...person,
        response: person === mailbox.owner ? 'needsAction' : (ANSWERS[index % ANSWERS.length] ?? 'accepted'),
        ...(proposesHoursLater !== undefined && {
          response: 'tentative',
          proposedStart: new Date(startMs + proposesHoursLater * HOUR_MS).toISOString(),
          proposedEnd: new Date(startMs + (proposesHoursLater + hours) * HOUR_MS).toISOString(),
          comment: 'I am at the dentist until three. Could it be a little later?',
        }),
      }),
    ),
    ...(rule && { rule }),
  })

  // The dates to move or leave out are counted from 0 within the next 60 days. Both are looked up
  // in this one list, so moving a date does not shift the count for the one left out.
  const coming = rule ? occurrencesWithin(event, Date.now(), Date.now() + 60 * DAY_MS) : []
  const moved = movedDate && coming[movedDate.date]
  if (moved) {
    // Converts to minutes because Temporal refuses fractions of an hour: 1.5 hours become 90
    // minutes.
    const start = String(Temporal.PlainDateTime.from(moved.start).add({ minutes: movedDate.byHours * 60 }))
    changeEvent(calendars, moved, { start, title: movedDate.title ?? moved.title }, 'single')
  }
  // Compares with undefined because 0 is a valid index, that of the first coming date.
  const leftOut = leftOutDate === undefined ? undefined : coming[leftOutDate]
  if (leftOut) removeDate(calendars, calendars.get(leftOut.id), 'single')
  // The recording lasts nine tenths of the meeting, such as 3240 seconds for an hour, and the
  // notes are dated to the meeting's end.
  if (notes)
    calendars.notes.set(event.id, {
      ...notes,
      markdown: `${SCRIPTED_MARK}.\n\n${notes.markdown}`,
      taskId: `note-${event.id}`,
      title: event.title,
      seconds: (event.lengthMs / 1000) * 0.9,
      createdAt: new Date(spanOf(event).endMs).toISOString(),
    })
  return event
}
