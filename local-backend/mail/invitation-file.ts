// Reads the iCalendar files of invitations, which come from many programs, and writes the replies.

import { randomUUID } from 'node:crypto'
import ICAL from 'ical.js'
import { findIana } from 'windows-iana'
import { runWithin } from '#main/foundation/run-within.ts'
import { isHtml } from '#shared/agent/calendar-action-file.ts'
import { isValidTimeZone, systemTimeZone, zonedWallClockISO } from '#shared/calendar/zoned-time.ts'
import { bareAddressOf } from '#shared/mail/addresses.ts'
import { decodePercent } from '#shared/mail/attachment-url.ts'
import { addLineBreaks } from '#shared/mail/plain-html.ts'
import { textOf } from '#shared/outside-values.ts'
import { textOfDescription } from '../html-text.ts'
import type { SampleAttachment, SampleInvitation } from '../sample/records.ts'

type Component = InstanceType<typeof ICAL.Component>
type Property = InstanceType<typeof ICAL.Property>

export type InvitationFile = NonNullable<ReturnType<typeof readInvitationFile>>

/** Four days of a year, as days from a start, at which the clocks of two time zones are compared. */
const QUARTERS = [0, 91, 182, 273]
/** Properties that make an event a series even without a rule. */
const SERIES_MARKS = ['recurrence-id', 'rdate']
const PLAIN_FREQUENCIES = ['daily', 'weekly', 'monthly', 'yearly']
const READ_LIMIT_MS = 2000
const ECHOED_IN_REPLY = [
  'uid',
  'sequence',
  'recurrence-id',
  'dtstart',
  'dtend',
  'duration',
  'summary',
  'organizer',
]

/**
 * Reads the meeting of a calendar file. Undefined for a file that is broken or has no meeting. Reading has a
 * time limit: the library would count every day of a meeting that lasts a million years.
 */
export const readInvitationFile = (ics: string) => {
  try {
    return runWithin(READ_LIMIT_MS, () => readMeeting(ics))
  } catch {
    return undefined
  }
}

const readMeeting = (ics: string) => {
  const calendar = parseCalendar(ics)
  const events = calendar.getAllSubcomponents('vevent')
  // A file with a series also contains its changed dates. The message is about the series.
  const event = events.find(candidate => !candidate.hasProperty('recurrence-id')) ?? events[0]
  const writtenAt = event?.getFirstPropertyValue('dtstamp')
  return (
    event && {
      calendar,
      event,
      ...datedRecord(calendar, event),
      ...(writtenAt instanceof ICAL.Time && { writtenAt: writtenAt.toUnixTime() }),
    }
  )
}

/**
 * Parses a calendar file. Tolerates what programs write besides the standard: several calendars, unescaped
 * line breaks, empty dates, dates that are not marked as such, and zones like "tzone://Microsoft/Utc" without
 * quotes.
 */
const parseCalendar = (ics: string): Component => {
  const text = ics
    .trim()
    .replace(/[\r\n]+/g, '\n')
    .replace(/\n[ \t]/g, '')
    .replace(/\nEND:VCALENDAR\nBEGIN:VCALENDAR\b/gi, '')
    .replace(/\n(?!(?!https?:)[\w-]+[;:])/g, '\\n')
    .replace(/\n[\w-]+(?:;[^:\n]*)?:(?=\n)/g, '')
    .replace(/^(\w[\w-]*;TZID=)([^";\n]{0,99}:[^";\n]{0,99})(?=:\d)/gim, '$1"$2"')
    .replace(/^X-ALT-DESC\b/gim, '$&;VALUE=TEXT')
    .replace(/^(DTSTART|DTEND|RECURRENCE-ID|EXDATE|RDATE)\b.*:(\d{8}(?:,\d{8})*)$/gim, '$1;VALUE=DATE:$2')
  return new ICAL.Component(ICAL.parse(text))
}

/** Reads every event of a published calendar. Undefined for a text that is not a calendar. */
export const readPublishedEvents = (ics: string) => {
  try {
    const calendar = parseCalendar(ics)
    return calendar.getAllSubcomponents('vevent').map(event => meetingRecord(calendar, event))
  } catch {
    return undefined
  }
}

const datedRecord = (calendar: Component, event: Component) => {
  const occurrence = event.getFirstProperty('recurrence-id')
  const recurrenceId = occurrence ? instantOf(occurrence) : undefined
  return { recurrenceId, record: meetingRecord(calendar, event) }
}

/** Reads what a series has besides its rule: changed dates, and the instants of added and deleted ones. */
export const readChangedDates = ({ calendar, event, record }: InvitationFile) => ({
  changed: calendar
    .getAllSubcomponents('vevent')
    .filter(other => other !== event)
    .flatMap(other => readOrSkip(() => datedRecord(calendar, other)))
    .filter(({ record: { uid }, recurrenceId }) => uid === record.uid && recurrenceId !== undefined),
  added: listInstants(event, 'rdate'),
  leftOut: listInstants(event, 'exdate'),
})

const listInstants = (event: Component, name: string): readonly string[] =>
  event
    .getAllProperties(name)
    .flatMap(dates =>
      readOrSkip(() =>
        dates
          .getValues()
          .map((date: unknown) => instantOf(dates, date instanceof ICAL.Period ? date.start : date)),
      ),
    )
    .flat()

/** Leaves out a single date that cannot be read, instead of losing the whole meeting. */
const readOrSkip = <Read>(read: () => Read): readonly Read[] => {
  try {
    return [read()]
  } catch {
    return []
  }
}

/** Reads the invitation in the first calendar file of a message, if it contains a meeting. */
export const readAttachedInvitation = (
  attachments: readonly SampleAttachment[],
): SampleInvitation | undefined => {
  const file = readInvitationFile(attachments.find(isCalendarFile)?.text ?? '')
  if (!file) return undefined
  const { record, recurrenceId } = file
  return {
    uid: record.uid ?? '',
    summary: record.summary ?? '',
    startsAt: Date.parse(record.start_time ?? ''),
    endsAt: Date.parse(record.end_time ?? ''),
    location: record.location ?? '',
    method: METHODS.find(method => method === record.method) ?? 'REQUEST',
    isOccurrence: recurrenceId !== undefined,
    ...(recurrenceId && { dateInSeries: Date.parse(recurrenceId) }),
    record,
  }
}

const METHODS = ['REQUEST', 'CANCEL', 'COUNTER', 'REPLY'] as const

export const attachCalendarFile = (ics: string): SampleAttachment => ({
  id: randomUUID(),
  filename: 'invite.ics',
  mimeType: 'text/calendar',
  size: Buffer.byteLength(ics),
  text: ics,
})

export const isCalendarFile = ({ mimeType, text }: SampleAttachment): boolean =>
  mimeType === 'text/calendar' && text !== undefined

/**
 * Writes a reply to an invitation. It names one attendee, who may have been invited through a mailing list
 * and not by name.
 */
export const writeReply = (
  { calendar, event }: InvitationFile,
  address: string,
  response: string,
  comment?: string,
): string => {
  const answer = new ICAL.Component('vevent')
  for (const echoed of ECHOED_IN_REPLY.flatMap(name => event.getFirstProperty(name) ?? []))
    answer.addProperty(new ICAL.Property(structuredClone(echoed.toJSON())))
  answer.addPropertyWithValue('dtstamp', ICAL.Time.fromJSDate(new Date(), true))
  answer.addPropertyWithValue('attendee', `mailto:${address}`).setParameter('partstat', response)
  if (comment) answer.addPropertyWithValue('comment', comment)

  const reply = new ICAL.Component('vcalendar')
  reply.addPropertyWithValue('version', '2.0')
  reply.addPropertyWithValue('prodid', '-//Vedovud//Local backend//EN')
  reply.addPropertyWithValue('method', 'REPLY')
  for (const zone of calendar.getAllSubcomponents('vtimezone'))
    reply.addSubcomponent(new ICAL.Component(structuredClone(zone.toJSON())))
  reply.addSubcomponent(answer)
  return `${reply.toString()}\r\n`
}

const meetingRecord = (calendar: Component, event: Component) => {
  const text = (name: string) => textOf(event.getFirstPropertyValue(name)) || null
  const method = textOf(calendar.getFirstPropertyValue('method')).toUpperCase() || 'PUBLISH'
  const organizer = event.getFirstProperty('organizer')
  const attendees = event.getAllProperties('attendee').map(attendeeRecord)
  return {
    uid: text('uid'),
    method,
    summary: text('summary'),
    ...timeFields(event),
    ...recurrenceFields(event),
    location: text('location'),
    conference_url: text('conference'),
    ...descriptionFields(text('description'), text('x-alt-desc')),
    comment: text('comment'),
    organizer: organizer && { ...attendeeRecord(organizer), status: 'ACCEPTED', is_organizer: true },
    attendees,
    responder: method === 'REPLY' || method === 'COUNTER' ? attendees[0] : null,
    sequence: Number(event.getFirstPropertyValue('sequence')),
    status: text('status'),
  }
}

/** Returns the description as text and HTML. Some programs write HTML into the field for plain text. */
const descriptionFields = (text: string | null, html: string | null) =>
  text && (isHtml(text) || /<\/[abiu]>/i.test(text))
    ? { description: textOfDescription(text), description_html: addLineBreaks(text) }
    : { description: text, description_html: html }

const attendeeRecord = (person: Property) => ({
  email: addressOf(person),
  name: textOf(person.getParameter('cn')) || null,
  status: textOf(person.getParameter('partstat')).toUpperCase() || 'NEEDS-ACTION',
  is_optional: person.getParameter('role') === 'OPT-PARTICIPANT',
})

/**
 * Reads a person's address. An unquoted name with a colon runs into it, and some calendars write an internal
 * path in its place.
 */
const addressOf = (person: Property): string => {
  const written = textOf(person.getFirstValue()).replace(/^.*mailto:/i, '')
  return (
    bareAddressOf(decodePercent(written) ?? written) || bareAddressOf(textOf(person.getParameter('email')))
  )
}

const timeFields = (event: Component) => {
  const start = event.getFirstProperty('dtstart')
  if (!start) return {}
  const { startDate, endDate } = new ICAL.Event(event, { exceptions: [] })
  const timezone = zoneOf(start, startDate) ?? findSimilarZone(startDate) ?? 'UTC'
  // Outlook can write all-day events as times from midnight to midnight.
  if (startDate.isDate || event.getFirstPropertyValue('x-microsoft-cdo-alldayevent') === 'TRUE') {
    const dayAfter = startDate.clone()
    dayAfter.adjust(1, 0, 0, 0)
    const [first = '', end = '', leastEnd = ''] = [startDate, endDate, dayAfter].map(
      time => `${time.toString().slice(0, 10)}T00:00:00.000Z`,
    )
    // Some programs give the first day as the end.
    return { start_time: first, end_time: end > first ? end : leastEnd, timezone, is_all_day: true }
  }
  return {
    start_time: instantOf(start),
    end_time: endOfDuration(event, start) ?? instantOf(event.getFirstProperty('dtend') ?? start, endDate),
    timezone,
    is_all_day: false,
  }
}

/**
 * Computes the end of a meeting that has a duration. Across a clock change, hours keep their length and days
 * do not.
 */
const endOfDuration = (event: Component, start: Property): string | undefined => {
  const length = event.getFirstPropertyValue('duration')
  const day = start.getFirstValue()
  if (event.hasProperty('dtend') || !(length instanceof ICAL.Duration) || !(day instanceof ICAL.Time))
    return undefined
  const lastDay = day.clone()
  lastDay.adjust(length.weeks * 7 + length.days, 0, 0, 0)
  const seconds = (length.hours * 60 + length.minutes) * 60 + length.seconds
  return new Date(Date.parse(instantOf(start, lastDay)) + seconds * 1000).toISOString()
}

const recurrenceFields = (event: Component) => {
  const rule = event.getFirstPropertyValue('rrule')
  if (!(rule instanceof ICAL.Recur))
    return { recurrence: SERIES_MARKS.some(name => event.hasProperty(name)) ? 'custom' : 'none' }
  const frequency = rule.freq.toLowerCase()
  const isPlain = rule.interval === 1 && PLAIN_FREQUENCIES.includes(frequency)
  return { recurrence: isPlain ? frequency : 'custom', recurrence_rule: rule.toString() }
}

const instantOf = (property: Property, time: unknown = property.getFirstValue()): string => {
  if (!(time instanceof ICAL.Time)) throw new Error(`${property.name} is no time`)
  const zone = isUtc(time) ? undefined : zoneOf(property, time)
  const epochMs = zone
    ? Temporal.PlainDateTime.from(time.toString()).toZonedDateTime(zone).epochMilliseconds
    : time.toUnixTime() * 1000
  return new Date(epochMs).toISOString()
}

const isUtc = ({ isDate, zone }: ICAL.Time): boolean => isDate || zone === ICAL.Timezone.utcTimezone

/**
 * Finds the time zone of a property. Undefined for one that only the file defines. The name of a place is
 * preferred to the file's own definition, but "EST" is not: there it may have summer time. A time without a
 * zone belongs to the zone of its calendar, or else of this device.
 */
const zoneOf = (property: Property, time: ICAL.Time): string | undefined => {
  const names = knownZonesOf(property)
  const place = names.find(name => name.includes('/'))
  if (place || isUtc(time) || time.zone !== ICAL.Timezone.localTimezone) return place
  const ofCalendar = textOf(property.parent?.parent?.getFirstPropertyValue('x-wr-timezone'))
  return names[0] ?? (isValidTimeZone(ofCalendar) ? ofCalendar : systemTimeZone())
}

/**
 * Lists the known zones that a name may mean. Some programs put a path before the name, and Microsoft has
 * names of its own.
 */
const knownZonesOf = (property: Property): readonly string[] => {
  const name = textOf(property.getParameter('tzid'))
  const paths = name.split('/').map((_, index, parts) => parts.slice(index).join('/'))
  return [...paths, ...findIana(name)].filter(isValidTimeZone)
}

/**
 * Replaces a zone that only the file defines by a known one with the same clock all year, so that a series
 * keeps its hour.
 */
const findSimilarZone = (start: ICAL.Time): string | undefined => {
  if (isUtc(start)) return undefined
  const clocks = QUARTERS.map(days => {
    const time = start.clone()
    time.adjust(days, 0, 0, 0)
    return { epochMs: time.toUnixTime() * 1000, clockTime: time.toString() }
  })
  return [systemTimeZone(), ...Intl.supportedValuesOf('timeZone')].find(zone =>
    clocks.every(({ epochMs, clockTime }) => zonedWallClockISO(new Date(epochMs), zone) === clockTime),
  )
}
