// Reads other people's calendars and free times, as far as they share them with the user.

import { sameEmail } from '#shared/mail/addresses.ts'
import { Refusal } from '../answers.ts'
import { calendarRefusal } from './calendar-refusal.ts'
import type { CalendarContext } from './calendars.ts'
import { eventIdOf } from './event-ids.ts'
import { guestRecord, timeRecords } from './event-record.ts'
import type { ColleagueWindow, FreeBusyQuestion } from './event-shapes.ts'
import { type PersonEvent, peopleCalendars } from './people-calendars.ts'

/**
 * Answers which events a colleague has in a period, and when a group of people is busy on a day
 * and could meet. Both operations look people up through the same `calendarOf` and first make sure
 * that the user has a matching connected mailbox. Access decides how much of an event is told: a
 * busy record, or a full one built on top of it. For a group, the events that take up time also go
 * to `suggestSlots`, which works in epoch milliseconds until `slotRecord` writes the times as ISO
 * strings.
 */
type Slot = Readonly<{ startMs: number; endMs: number }>

const MINUTE_MS = 60_000
const HOUR_MS = 60 * MINUTE_MS
const SLOT_STEP_MS = 30 * MINUTE_MS
const USUAL_MINUTES = 30
const USUAL_HOURS = { from: 9, to: 17 }
const WIDEST_HOURS = { from: 7, to: 20 }
const SATURDAY = 6
const MAX_SUGGESTIONS = 3

export const colleagues = (context: CalendarContext) => {
  const { calendars } = context
  const calendarOf = peopleCalendars(context)

  return {
    /** Lists the events of a colleague. Only Outlook offers this. */
    listColleagueEvents({ email, start, end, account_email: ownAddress }: ColleagueWindow) {
      if (!calendars.mailboxes.some(({ provider }) => provider === 'outlook'))
        throw calendarRefusal(404, 'no_outlook_account', 'This needs a connected Outlook account')
      // The mailbox itself is not needed. The call throws a 404 when `ownAddress` is given but is
      // not one of the connected Outlook mailboxes.
      calendars.mailboxAt('outlook', ownAddress)
      const calendar = calendarOf(email)
      if (!calendar) throw calendarRefusal(404, 'colleague_not_found', 'Nobody has this address')
      if (calendar.access === 'none')
        throw calendarRefusal(403, 'colleague_calendar_forbidden', 'This calendar is not shared with you')
      // Without full access every event is titled "Busy", so free ones are left out below. With
      // full access they stay and show their own availability.
      const isFull = calendar.access === 'full'
      const events = calendar
        .within(Date.parse(start), Date.parse(end))
        .filter(({ availability }) => isFull || availability !== 'free')
        .map(event => ({
          ...(isFull ? fullRecord(event) : busyRecord(event)),
          // The id includes the address, because several people may have the same meeting.
          id: eventIdOf(email, event.occurrence.id),
          is_colleague_event: true,
          colleague_email: email,
          read_only: true,
        }))
      return { events, colleague_email: email, view_type: calendar.access, total_count: events.length }
    },

    readFreeBusy(question: FreeBusyQuestion) {
      calendars.mailboxAt(question.platform, question.account_email)
      // The day runs from midnight to midnight in the asker's time zone. Adding a calendar day
      // instead of 24 hours keeps the end right when clocks change: a day on which they go forward
      // an hour lasts 23 hours.
      const midnight = Temporal.PlainDate.from(question.date).toZonedDateTime(question.timezone)
      const day = { startMs: midnight.epochMilliseconds, endMs: midnight.add({ days: 1 }).epochMilliseconds }
      const schedules = question.attendees.map(email => {
        const calendar = calendarOf(email)
        // An address that nobody has and a calendar that is not shared give the same answer.
        // Either one makes the coverage partial.
        if (!calendar || calendar.access === 'none') return { email, status: 'unknown', events: [] }
        const events = calendar
          .within(day.startMs, day.endMs)
          .filter(event => event.availability !== 'free' && overlap(event, day))
        return { email, status: 'known', events }
      })
      const known = schedules.filter(({ status }) => status === 'known')
      const throttled = question.attendees.some(email => calendarOf(email)?.isThrottled)
      // Also true when no schedule is known, because `every` holds for an empty list. A throttled
      // question is thus refused unless it has a known schedule of somebody other than the user;
      // otherwise the answer carries the `throttled` flag.
      const isOnlyUser = known.every(({ email }) =>
        calendars.mailboxes.some(({ owner }) => sameEmail(owner.address, email)),
      )
      if (throttled && isOnlyUser)
        throw new Refusal(200, 'throttled', 'Ask again in a few minutes', { throttled })
      // Working elsewhere still appears among a person's blocks, but does not stop a time from
      // being suggested.
      const taken = known
        .flatMap(({ events }) => events)
        .filter(({ availability }) => availability !== 'working_elsewhere')
      return {
        schedules: schedules.map(({ email, status, events }) => ({
          email,
          status,
          blocks: events.map(event => ({ status: event.availability, ...slotRecord(event) })),
        })),
        suggestions: known.length > 0 ? suggestSlots(question, taken) : [],
        queried: known.length,
        total: schedules.length,
        coverage: known.length === schedules.length ? 'full' : 'partial',
        throttled,
      }
    },
  }
}

/**
 * The ends are exclusive: an event that ends at 10:00 does not overlap a slot that starts at
 * 10:00.
 */
const overlap = (one: Slot, other: Slot): boolean => one.startMs < other.endMs && one.endMs > other.startMs

const slotRecord = ({ startMs, endMs }: Slot) => ({
  start: new Date(startMs).toISOString(),
  end: new Date(endMs).toISOString(),
})

/** Suggests free times. Evenings and weekends are only offered when nothing else is free. */
const suggestSlots = (
  { date, timezone, duration_minutes: minutes = USUAL_MINUTES }: FreeBusyQuestion,
  taken: readonly Slot[],
) => {
  const day = Temporal.PlainDate.from(date)
  // Goes through the time zone for each hour, so 9 means nine o'clock local time even on a day
  // when clocks change.
  const hour = (plainTime: number) =>
    day.toZonedDateTime({ timeZone: timezone, plainTime: { hour: plainTime } }).epochMilliseconds
  const freeSlots = ({ from, to }: typeof USUAL_HOURS) => {
    const found: Slot[] = []
    let startMs = hour(from)
    // The whole slot must fit: for 60 minutes within 9 to 17, the last start is 16:00.
    while (found.length < MAX_SUGGESTIONS && startMs + minutes * MINUTE_MS <= hour(to)) {
      const slot = { startMs, endMs: startMs + minutes * MINUTE_MS }
      const isFree = startMs > Date.now() && !taken.some(event => overlap(event, slot))
      if (isFree) found.push(slot)
      // After a hit, moves on by the duration rounded up to half hours, but at least an hour, so
      // suggestions never overlap. 30 minutes gives 9:00, 10:00 and 11:00 on an empty day; 90
      // minutes gives 9:00, 10:30 and 12:00. After a miss, tries again half an hour later.
      startMs += isFree ? Math.max(HOUR_MS, Math.ceil(minutes / 30) * SLOT_STEP_MS) : SLOT_STEP_MS
    }
    return found
  }
  const usual = day.dayOfWeek < SATURDAY ? freeSlots(USUAL_HOURS) : []
  // The wider search starts over at 7:00, so on a full weekday it may return a slot that lies
  // partly within usual hours, such as 16:30 to 17:30. All its slots are marked as outside usual
  // hours, as is 10:00 on a Saturday.
  const slots = usual.length > 0 ? usual : freeSlots(WIDEST_HOURS)
  return slots.map(slot => ({ ...slotRecord(slot), outside_usual_hours: usual.length === 0 }))
}

const busyRecord = ({ occurrence, availability }: PersonEvent) => ({
  platform: 'outlook',
  title: 'Busy',
  ...timeRecords(occurrence),
  show_as: availability,
  free_busy_status: availability,
})

/**
 * The busy record is spread first so that the real title replaces "Busy". Moving it to the end
 * would hide the title again.
 */
const fullRecord = (event: PersonEvent) => {
  const { occurrence } = event
  const { organizer, guests, meeting } = occurrence
  return {
    ...busyRecord(event),
    ical_uid: occurrence.event.uid,
    title: occurrence.title,
    location: occurrence.location,
    status: occurrence.status,
    organizer_email: organizer?.address,
    organizer_name: organizer?.name,
    attendees: guests.map(guestRecord),
    is_recurring: occurrence.event.rule !== undefined,
    ...(meeting && {
      meeting_info: { is_online_meeting: true, meeting_url: meeting.url, meeting_type: meeting.type },
    }),
  }
}
