// By these texts the card notices that an event has changed, and in what it was read from.

import type { CalendarEvent } from '#shared/types/calendar-event.ts'

/** Of what the lists of events tell. */
export const listFingerprint = (event: CalendarEvent): string => {
  const { title, startTime, endTime, location, description, etag, attendees = [], allDay, recurring } = event
  const guests = attendees.map(({ email, optional }) => JSON.stringify([email.toLowerCase(), optional]))
  const hasMeeting = event.meetingInfo?.isOnlineMeeting === true
  return JSON.stringify([
    [title, startTime, endTime, location, description, etag],
    guests.sort(),
    [allDay, recurring, hasMeeting],
  ])
}

/** With what only the event itself tells. The reminder is ours and has no part in the provider's `etag`. */
export const detailFingerprint = (event: CalendarEvent): string => {
  const { descriptionHtml, descriptionContentType, recurrenceRule, reminder, reminderSource } = event
  return JSON.stringify([
    listFingerprint(event),
    [descriptionHtml, descriptionContentType, recurrenceRule, reminder, reminderSource, event.attachments],
  ])
}

/** Without what changes with the event's files. */
export const contentFingerprint = ({ etag: _, attachments: __, ...event }: CalendarEvent): string =>
  detailFingerprint(event)

/** Whatever their `etag`: each answer of a guest makes a new one. Their descriptions are compared on their own. */
export const saysTheSame = (one: CalendarEvent, other: CalendarEvent): boolean => {
  const [first, second] = [one, other].map(({ etag: _, description: __, ...event }) => listFingerprint(event))
  return first === second
}

type Described = Readonly<{ description?: string | null | undefined }>

/** Lists and details break the same text into lines differently. */
export const hasSameDescription = (one: Described, other: Described): boolean =>
  plainForm(one.description) === plainForm(other.description)

const plainForm = (text: string | null | undefined): string => (text ?? '').replace(/\s+/g, ' ').trim()
