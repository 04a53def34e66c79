/*
 * Checks when a list row counts as having caught up with a confirmed event, and what the merged
 * event looks like until then. Each case overrides a few fields of the same example event, so only
 * the named fields can decide the result. The last test adds category palettes, which supply a
 * colour that the confirmed event only names.
 */
import { expect, test } from 'vitest'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import { exampleEvent } from '#tests/support/example-event.ts'
import { mergeConfirmedEvent, showsConfirmedEvent } from './confirmed-event-rules.ts'

const REMINDER = { mode: 'custom', minutesBefore: 15 } as const
const GUEST = { email: 'a@example.com', optional: false }

// Each entry holds a name, the expected result, the row and the confirmed event. In the
// later-category case the row shows "Red" and lists "Plain" before it, so "Plain" is known to have
// no colour and "Red" applies. In the last case the row has never listed "Blue", which might have
// a colour, so the row has not caught up.
test.each<[string, boolean, Partial<CalendarEvent>, Partial<CalendarEvent>]>([
  ['the same etag settles it', true, { etag: '2', title: 'Old' }, { etag: '2' }],
  ['another etag', false, { etag: '1' }, { etag: '2' }],
  ['a row without one', false, {}, { etag: '2' }],
  ['equal fields', true, { attendees: [GUEST], etag: '1' }, { attendees: [{ ...GUEST }] }],
  ['another guest', false, { attendees: [GUEST] }, { attendees: [{ ...GUEST, name: 'Ann' }] }],
  ['a reminder that the answer leaves out', true, { reminder: REMINDER }, {}],
  ['a reminder that has changed', false, { reminder: REMINDER }, { reminder: { mode: 'none' } }],
  [
    'a colour that is named by its category',
    true,
    { providerEventColorId: 'Red', providerEventColor: '#f00' },
    { providerEventColorId: 'red' },
  ],
  [
    'the colour of a later category, since the first has none',
    true,
    {
      providerEventColorId: 'Red',
      providerEventColor: '#f00',
      providerEventCategories: ['Plain', 'Red'],
    },
    { providerEventColorId: 'Plain', providerEventCategories: ['Plain', 'Red'] },
  ],
  [
    'the colour of a category that is second now',
    false,
    { providerEventColorId: 'Red', providerEventColor: '#f00', providerEventCategories: ['Red'] },
    { providerEventColorId: 'Blue', providerEventCategories: ['Blue', 'Red'] },
  ],
])('whether a list has caught up: %s', (_name, expected, row, confirmed) => {
  expect(showsConfirmedEvent(exampleEvent(row), exampleEvent(confirmed))).toBe(expected)
})

test('a confirmed event replaces everything except fields that providers omit', () => {
  const row = exampleEvent({
    location: 'Room 1',
    timeZone: 'Europe/Berlin',
    reminder: REMINDER,
    reminderSource: 'event',
  })
  const merged = mergeConfirmedEvent(row, exampleEvent({ title: 'New' }), {})
  // The old location must go, because its absence can mean that it was cleared; time zone and
  // reminder stay.
  expect(merged).toEqual({ ...row, title: 'New', location: undefined })
  const reminder = { mode: 'none' } as const
  // A reminder of mode "none" is still an answer, and replaces the old one.
  expect(mergeConfirmedEvent(row, exampleEvent({ reminder }), {})).toMatchObject({ reminder })
})

test('an Outlook event gets the colour of its category', () => {
  // The address differs from the event's in case only, and must still match. "Plain" has an empty
  // colour, so the search moves on to "Red".
  const palettes = {
    'other@example.com': [{ name: 'Red', hex: '#111111' }],
    'Me@Example.com': [
      { name: 'Plain', hex: '' },
      { name: 'Red', hex: '#ff0000' },
    ],
  }
  const confirmed = exampleEvent({
    source: 'outlook',
    accountEmail: 'me@example.com',
    providerEventColorId: 'plain',
    providerEventCategories: ['plain', 'red'],
  })
  const colourOf = ({ providerEventColorId, providerEventColor }: CalendarEvent) => [
    providerEventColorId,
    providerEventColor,
  ]
  const row = exampleEvent({ providerEventColorId: 'Plain', providerEventColor: '#222222' })
  expect(colourOf(mergeConfirmedEvent(row, confirmed, palettes))).toEqual(['Red', '#ff0000'])
  // Without a palette, the row's colour is kept because its name matches the first category,
  // ignoring case.
  expect(colourOf(mergeConfirmedEvent(row, confirmed, {}))).toEqual(['Plain', '#222222'])
  // With no colour in the row either, the confirmed name stays without a value.
  expect(colourOf(mergeConfirmedEvent(exampleEvent(), confirmed, {}))).toEqual(['plain', undefined])
})
