/*
 * Checks the line written for a proposed time in two languages, with a readable and an unreadable
 * end.
 */
import { expect, test } from 'vitest'
import { formatProposalTime } from './proposal-when.ts'

test('a proposed time always includes AM or PM, like the grid, even in languages with a 24-hour clock', () => {
  // `Intl` can put a narrow no-break space before AM or PM.
  const write = (end: string | null, locale: string) =>
    formatProposalTime('2024-05-06T19:00:00Z', end, 'Europe/Berlin', locale).replaceAll('\u202F', ' ')
  expect(write('2024-05-06T20:30:00Z', 'en-US')).toBe('Mon, May 6 · 9:00 PM – 10:30 PM')
  // An unreadable end is dropped together with its dash.
  expect(write('soon', 'de-DE')).toBe('Mo., 6. Mai · 9:00 PM')
})
