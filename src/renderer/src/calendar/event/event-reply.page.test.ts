/*
 * Checks whom a reply to an event is addressed to and what it quotes. Every case goes through
 * `seedOf`, which lays the given fields over one invitation, builds the seed and turns its HTML
 * body back into plain text with the browser's parser.
 */
import { expect, test } from 'vitest'
import { UNTITLED } from '#shared/calendar/event-title.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import { exampleEvent } from '#tests/support/example-event.ts'
import { buildEventReplyComposeSeed, type EventReplyMode } from './event-reply.ts'

const BEN = 'Ben@Example.com'
const invitation = { accountEmail: 'anna@example.com', organizerEmail: ` ${BEN} ` }
/**
 * Contains the user, the organiser in lower case, one guest in two spellings, a blank and a
 * meeting room, so a reply to all has a single guest left to add.
 */
const guests = [
  'anna@example.com',
  'cy@example.com',
  'ben@example.com',
  'CY@example.com',
  ' ',
  'c_188@resource.calendar.google.com',
]

const seedOf = (fields: Partial<CalendarEvent>, mode?: EventReplyMode, timezone = 'America/New_York') => {
  const attendees = guests.map(email => ({ email, optional: false }))
  const seed = buildEventReplyComposeSeed(
    exampleEvent({ ...invitation, attendees, ...fields }),
    timezone,
    mode,
  )
  // `textContent` ignores line breaks made with tags, so they become newlines first. Parsing also
  // decodes the escaped '<peas>'.
  const page = new DOMParser().parseFromString((seed?.body ?? '').replaceAll('<br>', '\n'), 'text/html')
  return seed && { ...seed, body: page.body.textContent.trim() }
}

test('a reply goes to the organiser, a reply to all also to the guests, and neither to the user', () => {
  expect(seedOf({})?.to).toEqual([BEN])
  expect(seedOf({}, 'reply-all')?.to).toEqual([BEN, 'cy@example.com'])
  expect(seedOf({ organizerEmail: 'ANNA@example.com' })).toBeNull()
  // Gmail ignores dots and letter case, and googlemail.com is the same service, so this organiser
  // is the user.
  expect(seedOf({ accountEmail: 'an.na@gmail.com', organizerEmail: 'Anna@googlemail.com' })).toBeNull()
  expect(seedOf({ organizerEmail: 'anna@example.com', attendees: [] }, 'reply-all')).toBeNull()
})

test("a reply names its event, with times in the calendar's zone", () => {
  expect(seedOf({ title: 'Beans & <peas>', location: ' Shed ' })).toMatchObject({
    subject: 'RE: Beans & <peas>',
    body: 'Beans & <peas>\nWhen: Mon, May 6, 2024 6:00 AM – 7:00 AM EDT\nWhere: Shed',
  })
  // The date is the same on both sides of the date line.
  const wholeDay = { allDay: true, startTime: '2024-05-06T00:00:00Z', endTime: '2024-05-07T00:00:00Z' }
  // Midnight UTC on May 6 is still the evening of May 5 in New York. The end, May 7, is exclusive,
  // so a single day is shown.
  for (const timezone of ['America/New_York', 'Asia/Tokyo'])
    expect(seedOf(wholeDay, 'reply', timezone)?.body).toBe('Planning the garden\nWhen: Mon, May 6, 2024')
  // A start that cannot be read leaves out the whole line about the time.
  expect(seedOf({ title: UNTITLED, startTime: 'soon' })).toMatchObject({
    subject: 'RE: ',
    body: '(No title)',
  })
})
