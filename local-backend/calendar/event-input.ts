// Turns the fields of a request into the fields of an event.

import { calendarTimeInstant, namesZone } from '#shared/calendar/event-time.ts'
import { GUEST_PERMISSION_DEFAULTS } from '#shared/calendar/guest-permissions.ts'
import { isValidTimeZone } from '#shared/calendar/zoned-time.ts'
import { sameEmail } from '#shared/mail/addresses.ts'
import type { EventReminder, MeetingType, RecurrenceRule } from '#shared/types/calendar-event.ts'
import { mailboxes } from '../mail/mailboxes.ts'
import type { UserStore } from '../store/user-store.ts'
import { calendarRefusal } from './calendar-refusal.ts'
import type { EventChanges } from './event-changes.ts'
import type { Attendee, EventUpdate, Written } from './event-shapes.ts'
import { clockTimeOf, instantOf, spanOf } from './occurrences.ts'
import type { CalendarOwner, EventFields, Guest, Occurrence } from './records.ts'
import { writeRule } from './repetition.ts'

const DAY_MS = 86_400_000

const NATIVE_MEETINGS: Readonly<Record<string, MeetingType>> = { gmail: 'google_meet', outlook: 'teams' }

/**
 * Fields that clients only send when the user has set them. A value that one date has already may thus be
 * meant for all dates.
 */
const SET_BY_HAND = ['colorId', 'meeting', 'reminder'] as const satisfies readonly (keyof EventFields)[]

/** Reads the fields that a request really changes. */
export const readChanges = (
  store: UserStore,
  { provider }: CalendarOwner,
  asked: Written & Pick<EventUpdate, 'attendee_changes'>,
  before?: Occurrence,
): EventChanges => {
  // Times are read first, because a recurrence rule is written against the start, be it the new
  // one or the one the event already has.
  const times = readTimes(asked, provider, before)
  const start = times.start ?? before?.start
  const { attendees, attendee_changes: changes, recurrence, reminder } = asked
  // Single changes win when a request also has a full list. An empty full list removes all guests,
  // while a missing one leaves the field out.
  const guests = changes
    ? changeGuests(store, before?.guests ?? [], changes)
    : attendees && readGuests(store, attendees, before?.guests)
  // Fields that the request leaves out get no key. The exception is outOfOffice, which the filter
  // below drops again if it is equal. A meeting key with the value undefined asks for removal, and
  // asking for a meeting where there is one keeps its link.
  const fields: EventChanges = {
    ...times,
    ...(guests && { guests }),
    ...(asked.title !== undefined && { title: asked.title }),
    ...(typeof asked.description === 'string' && {
      description: asked.description,
      descriptionFormat: asked.description_content_type ?? before?.descriptionFormat ?? 'text',
    }),
    ...(typeof asked.location === 'string' && { location: asked.location }),
    ...(asked.color_id !== undefined && { colorId: asked.color_id }),
    ...(reminder && { reminder: readReminder(reminder) }),
    ...(recurrence !== undefined && start && { rule: readRecurrence(recurrence, start) }),
    ...(asked.add_online_meeting !== undefined && {
      meeting: asked.add_online_meeting
        ? (before?.meeting ?? before?.event.meeting ?? createMeeting(provider, asked.online_meeting_provider))
        : undefined,
    }),
    ...readPermissions(asked, before),
    ...(before?.outOfOffice && { outOfOffice: readOutOfOffice(asked, before.outOfOffice) }),
  }
  if (!before) return fields
  // Forms also send fields that have not changed. The same clock time in another zone is a change.
  const isInOtherZone = times.timeZone !== undefined && times.timeZone !== before.timeZone
  // Values are compared as JSON, so lists and objects count by content. Moving 09:00 in Berlin to
  // 09:00 in New York leaves the text of start as it was, hence the zone test. A colour that this
  // date has but the series does not also stays in.
  const isChanged = ([name, value]: readonly [string, unknown]): boolean => {
    const differsFrom = (other: unknown): boolean => JSON.stringify(value) !== JSON.stringify(other)
    return (
      (name === 'start' && isInOtherZone) ||
      differsFrom(valueBefore(before, name)) ||
      SET_BY_HAND.some(field => field === name && differsFrom(before.event[field]))
    )
  }
  return Object.fromEntries(Object.entries(fields).filter(isChanged))
}

/**
 * The rule belongs to the event, not to one date. Null matches what readRecurrence returns for
 * 'none', so sending that for an event that does not repeat is no change.
 */
const valueBefore = (before: Occurrence, name: string): unknown =>
  name === 'rule' ? (before.event.rule ?? null) : before[name as keyof EventFields]

type Times = Pick<EventFields, 'start' | 'lengthMs'>

const readTimes = (
  { start_time: start, end_time: end, timezone, is_all_day: allDay }: Written,
  provider: CalendarOwner['provider'],
  before?: Occurrence,
): Partial<EventFields> => {
  if (!start && !end && timezone === undefined && allDay === undefined) return {}
  const isAllDay = allDay ?? before?.isAllDay ?? false
  // Clients send the new time of a moved Outlook event in UTC. The event keeps its zone, otherwise a series
  // would shift by an hour when the clocks change.
  const isMovedInstant = provider === 'outlook' && !isAllDay && timezone === 'UTC' && start?.endsWith('Z')
  const timeZone = (isMovedInstant && before?.timeZone) || (timezone ?? before?.timeZone ?? 'UTC')
  // Outlook ignores an offset behind the time and reads the clock time in the event's zone.
  const dropsOffset = provider === 'outlook' && !isMovedInstant
  // Used for a bad zone, for a null from the readers and for anything they throw, so a client gets
  // the same 422 each time.
  const unreadable = calendarRefusal(422, 'invalid_event', 'The times of the event cannot be read')
  if (!isValidTimeZone(timeZone)) throw unreadable
  try {
    const times = isAllDay
      ? readDays({ start, end }, before)
      : readClockTimes({ start, end }, { timeZone, dropsOffset }, before)
    if (times) return { timeZone, isAllDay, ...times }
  } catch {
    // The text is not a time.
  }
  throw unreadable
}

type Ends = Readonly<Record<'start' | 'end', string | null | undefined>>

const readDays = ({ start, end }: Ends, before?: Occurrence): Times | null => {
  // A new start alone keeps the old last day, so the length changes. A timed event that becomes
  // all-day lasts one day unless an end is given.
  const first = (start ?? before?.start ?? '').slice(0, 10)
  // Requests name the last day itself. Records have the day after it.
  const last = end?.slice(0, 10) ?? lastDayOf(before) ?? first
  // Both days count: 2024-05-01 to 2024-05-03 is 2 days apart plus 1, so 3 days. A last day before
  // the first gives 0 or less and is refused, as is an unreadable date, whose NaN fails the test
  // below.
  const lengthMs = Date.parse(last) - Date.parse(first) + DAY_MS
  const clockTime = calendarTimeInstant(`${first}T00:00:00`, 'UTC').slice(0, 19)
  return lengthMs > 0 ? { start: clockTime, lengthMs } : null
}

const readClockTimes = (
  { start, end }: Ends,
  { timeZone, dropsOffset }: Readonly<{ timeZone: string; dropsOffset: boolean }>,
  before?: Occurrence,
): Times | null => {
  const read = (time: string): number => {
    // Cuts a trailing Z or offset together with any fraction: 09:00:00.000+02:00 becomes 09:00:00.
    const clockTime = dropsOffset ? time.replace(/(?:\.\d+)?(?:Z|[+-]\d\d:?\d\d)$/i, '') : time
    return Date.parse(calendarTimeInstant(clockTime, timeZone))
  }
  // A new start without an end moves the event and keeps its length. A new zone alone keeps the
  // instant and changes the clock time. A new event needs both ends, which may be equal.
  const startMs = start ? read(start) : before && spanOf(before).startMs
  const endMs = end ? read(end) : startMs !== undefined && before ? startMs + before.lengthMs : undefined
  if (startMs === undefined || endMs === undefined || endMs < startMs) return null
  // A start without a zone is stored as written. Otherwise the instant decides: 07:00Z for an
  // event in Berlin is stored as 09:00 in summer, unless the offset was dropped.
  const clockTime =
    start && !namesZone(start)
      ? calendarTimeInstant(start, 'UTC').slice(0, 19)
      : clockTimeOf(startMs, timeZone)
  return { start: clockTime, lengthMs: endMs - startMs }
}

/**
 * Reverses readDays: a start of 2024-05-01 and a length of 3 days give 2024-05-03. Timed events
 * give undefined, so that readDays falls back on the first day.
 */
const lastDayOf = (before?: Occurrence): string | undefined =>
  before?.isAllDay
    ? new Date(instantOf(before.start, 'UTC') + before.lengthMs - DAY_MS).toISOString().slice(0, 10)
    : undefined

export const addressOf = (attendee: Attendee): string =>
  (typeof attendee === 'string' ? attendee : attendee.email).trim()

/** Reads the guests of a request. Those who were invited before keep their answers. */
const readGuests = (
  store: UserStore,
  attendees: readonly Attendee[],
  before: readonly Guest[] = [],
): Guest[] =>
  attendees.map(attendee => {
    const address = addressOf(attendee)
    const known = before.find(guest => sameEmail(guest.address, address))
    const isOptional = typeof attendee !== 'string' && attendee.optional
    // A known guest keeps the stored name, address and answer. If that guest was optional and the
    // request does not say so again, the key is written to replace the old mark. If neither marks
    // the guest as optional, no key is added, so an unchanged guest still compares equal in
    // readChanges.
    return {
      ...(known ?? { name: nameOf(store, address), address, response: 'needsAction' }),
      ...((isOptional || known?.isOptional) && { isOptional }),
    }
  })

const changeGuests = (
  store: UserStore,
  before: readonly Guest[],
  { add, remove }: NonNullable<EventUpdate['attendee_changes']>,
): Guest[] => {
  // Known guests who are added again keep their answers but move to the end of the list. An
  // address in both lists stays, because the added guests are appended after the removal.
  const added = readGuests(store, add, before)
  const isReplaced = ({ address }: Guest) =>
    [...remove, ...added.map(guest => guest.address)].some(other => sameEmail(other, address))
  return [...before.filter(guest => !isReplaced(guest)), ...added]
}

/** Finds a person's name in the user's mail. */
export const nameOf = (store: UserStore, address: string): string => {
  const people = store
    .of(mailboxes)
    .known.flatMap(({ owner, messages }) => [owner, ...messages.flatMap(({ from, to }) => [from, ...to])])
  // Entries without a name are passed over, so a bare address seen first does not hide a name
  // found later.
  return people.find(person => person.name && sameEmail(person.address, address))?.name ?? ''
}

const readReminder = (reminder: NonNullable<Written['reminder']>): EventReminder =>
  reminder.mode === 'custom' ? { mode: 'custom', minutesBefore: reminder.minutes_before } : reminder

const readRecurrence = (recurrence: Written['recurrence'], start: string): string | null => {
  if (!recurrence || recurrence === 'none') return null
  if (typeof recurrence !== 'string') return writeRule(recurrence as RecurrenceRule, start)
  // Any word but 'weekdays' is itself the frequency, with an interval of 1.
  return recurrence === 'weekdays'
    ? writeRule({ frequency: 'weekly', interval: 1, weekdays: ['MO', 'TU', 'WE', 'TH', 'FR'] }, start)
    : writeRule({ frequency: recurrence, interval: 1 }, start)
}

const MEETING_WORDS: Readonly<Record<string, MeetingType>> = {
  viriroro: 'viriroro',
  meet: 'google_meet',
  google_meet: 'google_meet',
  teams: 'teams',
  zoom: 'zoom',
}

const createMeeting = (provider: CalendarOwner['provider'], asked?: string): EventFields['meeting'] => {
  // An unknown word becomes 'other'. Without a word the provider decides, so Gmail gets
  // 'google_meet'.
  const type = asked ? (MEETING_WORDS[asked] ?? 'other') : (NATIVE_MEETINGS[provider] ?? 'viriroro')
  return { type, url: `https://www.viriroro.example/call/${crypto.randomUUID().slice(0, 13)}` }
}

const readPermissions = (asked: Written, before?: Occurrence): Partial<EventFields> => {
  const {
    guests_can_modify: canModify,
    guests_can_invite_others: canInvite,
    guests_can_see_other_guests: canSee,
  } = asked
  if (canModify === undefined && canInvite === undefined && canSee === undefined) return {}
  // Asking for one permission yields all three, because readChanges compares the object as a
  // whole.
  const known = before?.permissions ?? GUEST_PERMISSION_DEFAULTS
  return {
    permissions: {
      guestsCanModify: canModify ?? known.guestsCanModify,
      guestsCanInviteOthers: canInvite ?? known.guestsCanInviteOthers,
      guestsCanSeeOtherGuests: canSee ?? known.guestsCanSeeOtherGuests,
    },
  }
}

/**
 * A null message clears the text and a missing one keeps it. For the other two fields, null keeps
 * the old value too.
 */
export const readOutOfOffice = (
  { ooo_auto_decline: autoDecline, ooo_decline_message: message, all_day: allDay }: Written,
  before: NonNullable<EventFields['outOfOffice']> = {
    autoDecline: 'none',
    declineMessage: null,
    allDay: false,
  },
): NonNullable<EventFields['outOfOffice']> => ({
  autoDecline: autoDecline ?? before.autoDecline,
  declineMessage: message === undefined ? before.declineMessage : message,
  allDay: allDay ?? before.allDay,
})
