// Writes the calendar files (iCalendar) that are sent with invitations, changes and cancellations.

import ICAL from 'ical.js'
import type { AttendeeResponse } from '#shared/types/calendar-event.ts'
import { textOfDescription } from '../html-text.ts'
import type { SampleContact } from '../sample/records.ts'
import { changedDatesOf, clockTimeOf, spanOf } from './occurrences.ts'
import type { Guest, Occurrence } from './records.ts'
import { ruleForFile } from './repetition.ts'

type Component = InstanceType<typeof ICAL.Component>

/**
 * Answers of guests have no entry here, because they are made from a finished REQUEST file.
 */
export type MeetingMethod = 'REQUEST' | 'CANCEL' | 'COUNTER'

/**
 * The `satisfies` clause makes the compiler report a response that has no value for files.
 */
export const FILE_RESPONSES = {
  accepted: 'ACCEPTED',
  tentative: 'TENTATIVE',
  declined: 'DECLINED',
  needsAction: 'NEEDS-ACTION',
} as const satisfies Record<AttendeeResponse, string>

/** How many clock changes of a time zone are written into a file: those of ten years. */
const CLOCK_CHANGES = 20

/** Writes the file of a meeting. That of a whole series includes its changed dates. */
export const writeMeetingFile = (
  occurrence: Occurrence,
  organizer: SampleContact,
  method: MeetingMethod,
): string => {
  const { event, originalStart, timeZone, isAllDay } = occurrence
  const calendar = new ICAL.Component('vcalendar')
  calendar.addPropertyWithValue('version', '2.0')
  calendar.addPropertyWithValue('prodid', '-//Vedovud//Local backend//EN')
  calendar.addPropertyWithValue('method', method)
  // Only a timed series names its zone. All-day dates have none and single events are in UTC. The
  // definition begins at the start of the whole series, even when the file is about one date.
  if (event.rule && !isAllDay) calendar.addSubcomponent(describeZone(timeZone, spanOf(event).startMs))
  calendar.addSubcomponent(describeMeeting(occurrence, organizer, method))
  // An occurrence without `originalStart` is a whole event, so its changed dates follow as
  // separate components with the same UID.
  if (originalStart === undefined)
    for (const changed of changedDatesOf(event))
      calendar.addSubcomponent(describeMeeting(changed, organizer, method))
  return `${calendar.toString()}\r\n`
}

export const plainDescriptionOf = ({ description, descriptionFormat }: Occurrence): string =>
  descriptionFormat === 'html' ? textOfDescription(description) : description

/**
 * Describes either a whole event or one date of a series. A date has `originalStart`, which adds a
 * recurrence id and leaves out the rule.
 */
const describeMeeting = (
  occurrence: Occurrence,
  organizer: SampleContact,
  method: MeetingMethod,
): Component => {
  const { event, originalStart, isAllDay, timeZone, start, meeting } = occurrence
  const { endMs } = spanOf(occurrence)
  const meetingPart = new ICAL.Component('vevent')
  const addTime = (name: string, clockTime: string) => {
    // A single event is written in UTC. A series needs its zone, so that it keeps its hour when the clocks
    // change.
    if (isAllDay)
      return meetingPart.addPropertyWithValue(name, ICAL.Time.fromDateString(clockTime.slice(0, 10)))
    if (!event.rule) return meetingPart.addPropertyWithValue(name, utcTime(clockTime, timeZone))
    // The parsed time has no zone of its own. Without the `tzid` parameter, readers would take it
    // as their local time.
    const property = meetingPart.addPropertyWithValue(name, ICAL.Time.fromDateTimeString(clockTime))
    property.setParameter('tzid', timeZone)
    return property
  }
  meetingPart.addPropertyWithValue('uid', event.uid)
  meetingPart.addPropertyWithValue('sequence', event.sequence)
  meetingPart.addPropertyWithValue('dtstamp', ICAL.Time.fromJSDate(new Date(), true))
  const { dateInSeries } = event
  // `dateInSeries` is an instant, unlike `originalStart`, so it is first turned into a clock time
  // of the event's zone.
  const dateName =
    originalStart ?? (dateInSeries && clockTimeOf(Date.parse(dateInSeries), isAllDay ? 'UTC' : timeZone))
  // This names the date by its original start, even after a move. A date moved from 9 March at
  // 09:00 to 10 March keeps 9 March here, and only `dtstart` has the new day.
  if (dateName) addTime('recurrence-id', dateName)
  addTime('dtstart', start)
  // The end comes from the instant, so the length is real elapsed time: two hours from 01:00 in
  // New York on 14 March 2027 end at 04:00. All-day events use UTC, as `spanOf` does.
  const end = Temporal.Instant.fromEpochMilliseconds(endMs).toZonedDateTimeISO(isAllDay ? 'UTC' : timeZone)
  addTime('dtend', end.toPlainDateTime().toString({ smallestUnit: 'second' }))
  meetingPart.addPropertyWithValue('summary', occurrence.title)
  const description = plainDescriptionOf(occurrence)
  if (description) meetingPart.addPropertyWithValue('description', description)
  if (occurrence.location) meetingPart.addPropertyWithValue('location', occurrence.location)
  if (meeting) meetingPart.addPropertyWithValue('conference', meeting.url)
  meetingPart.addPropertyWithValue('status', method === 'CANCEL' ? 'CANCELLED' : 'CONFIRMED')
  addPerson(meetingPart, 'organizer', organizer)
  for (const guest of occurrence.guests) addGuest(meetingPart, guest)
  if (event.rule && originalStart === undefined) {
    const rule = ruleForFile(event.rule, timeZone, isAllDay)
    meetingPart.addPropertyWithValue('rrule', ICAL.Recur.fromString(rule))
    // The keys are original starts. Null means that the date is left out, and an added date goes
    // beside the rule. Other exceptions need no line here, because their own components replace
    // the date.
    for (const [date, exception] of Object.entries(event.exceptions))
      if (!exception) addTime('exdate', date)
      else if (exception.isAdded) addTime('rdate', date)
  }
  return meetingPart
}

/**
 * A clock time that is skipped when the clocks go forward moves later, and one that occurs twice
 * means the first. For example, 09:00 in New York on 8 March 2027 gives 14:00 UTC.
 */
const utcTime = (clockTime: string, timeZone: string) => {
  const instant = Temporal.PlainDateTime.from(clockTime).toZonedDateTime(timeZone)
  return ICAL.Time.fromJSDate(new Date(instant.epochMilliseconds), true)
}

const addPerson = (meeting: Component, role: string, { name, address }: SampleContact) => {
  const person = meeting.addPropertyWithValue(role, `mailto:${address}`)
  if (name) person.setParameter('cn', name)
  return person
}

const addGuest = (meeting: Component, guest: Guest): void => {
  const person = addPerson(meeting, 'attendee', guest)
  person.setParameter('partstat', FILE_RESPONSES[guest.response])
  person.setParameter('rsvp', 'TRUE')
  // Without a role, the standard treats a guest as required.
  if (guest.isOptional) person.setParameter('role', 'OPT-PARTICIPANT')
}

/** Defines a time zone, as a file must do for every zone that it names. */
const describeZone = (timeZone: string, fromMs: number): Component => {
  const zone = new ICAL.Component('vtimezone')
  zone.addPropertyWithValue('tzid', timeZone)
  // Writes one change of offset as a rule that takes effect once, without repetition.
  const addRule = (name: string, clockTime: string, from: number, to: number) => {
    const rule = new ICAL.Component(name)
    rule.addPropertyWithValue('dtstart', ICAL.Time.fromDateTimeString(clockTime))
    rule.addPropertyWithValue('tzoffsetfrom', ICAL.UtcOffset.fromSeconds(from))
    rule.addPropertyWithValue('tzoffsetto', ICAL.UtcOffset.fromSeconds(to))
    zone.addSubcomponent(rule)
  }
  const secondsOf = (time: Temporal.ZonedDateTime) => time.offsetNanoseconds / 1e9
  const start = Temporal.Instant.fromEpochMilliseconds(fromMs).toZonedDateTimeISO(timeZone)
  // Covers the time from the start of the series to its first clock change. It is also the only
  // rule for a zone whose clocks do not change again.
  addRule('standard', '1970-01-01T00:00:00', secondsOf(start), secondsOf(start))
  let change = start.getTimeZoneTransition('next')
  for (let count = 0; change && count < CLOCK_CHANGES; count++) {
    // The last nanosecond before the change still has the old offset, and a file gives the time of
    // a change on the old clock. In New York on 14 March 2027 it is 01:59:59.999999999, which
    // rounds to 02:00, with offsets of -18000 and -14400 seconds.
    const before = change.subtract({ nanoseconds: 1 })
    const [from, to] = [secondsOf(before), secondsOf(change)]
    const clockTime = before.toPlainDateTime().round('second').toString()
    addRule(to > from ? 'daylight' : 'standard', clockTime, from, to)
    change = change.getTimeZoneTransition('next')
  }
  return zone
}
