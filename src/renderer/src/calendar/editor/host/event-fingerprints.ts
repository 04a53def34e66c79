// Texts that summarise an event, so that the card can compare versions and tell what has changed.

import type { CalendarEvent } from '#shared/types/calendar-event.ts'

/** Summarises what lists of events contain. */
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

/**
 * Also includes what only the single event contains. The reminder is stored by our backend and does not affect the
 * provider's `etag`.
 */
export const detailFingerprint = (event: CalendarEvent): string => {
  const { descriptionHtml, descriptionContentType, recurrenceRule, reminder, reminderSource } = event
  return JSON.stringify([
    listFingerprint(event),
    [descriptionHtml, descriptionContentType, recurrenceRule, reminder, reminderSource, event.attachments],
  ])
}

/** Leaves out everything that changes with the event's attachments. */
export const contentFingerprint = ({ etag: _, attachments: __, ...event }: CalendarEvent): string =>
  detailFingerprint(event)

/**
 * Whether both versions have the same content, apart from the description. The `etag` is ignored, since it changes
 * with every guest's answer.
 */
export const haveSameContent = (one: CalendarEvent, other: CalendarEvent): boolean => {
  const [first, second] = [one, other].map(({ etag: _, description: __, ...event }) => listFingerprint(event))
  return first === second
}

type Described = Readonly<{ description?: string | null | undefined }>

/**
 * Whether the descriptions are equal apart from white space: lists and single events break the same text into lines
 * differently.
 */
export const hasSameDescription = (one: Described, other: Described): boolean =>
  plainForm(one.description) === plainForm(other.description)

const plainForm = (text: string | null | undefined): string => (text ?? '').replace(/\s+/g, ' ').trim()
