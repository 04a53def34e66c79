/*
 * Checks the order in which a colour is chosen: the provider's, the event's `color`, the kind, and
 * last the source. An empty text or one that is not a hex colour counts as missing, so the next
 * choice applies.
 */
import { expect, test } from 'vitest'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import { exampleEvent } from '#tests/support/example-event.ts'
import { defaultColorFor } from './default-colour.ts'

test.each<[string, Partial<CalendarEvent>]>([
  ['#111111', { providerEventColor: '#111111', color: '#222222', kind: 'focus' }],
  ['#222222', { providerEventColor: '', color: '#222222', kind: 'focus' }],
  ['#222222', { providerEventColor: 'url(//x.example)', color: '#222222' }],
  ['#7C5BEA', { kind: 'focus', source: 'outlook' }],
  ['#3D8BFD', { kind: 'meeting', source: 'outlook' }],
  ['#5B6CFF', { kind: 'recurring' }],
])('the colour is %s for %j', (expected, event) => {
  expect(defaultColorFor(exampleEvent(event))).toBe(expected)
})
