/*
 * Checks the search hints in two parts: whether a single message from Bob is found for a given
 * search, and how several matches are ranked, thinned out and cut to a maximum.
 */
import { expect, test } from 'vitest'
import { exampleEmail } from '#tests/support/page/example-emails.ts'
import { pickTopSearchResults } from './top-results.ts'

const INVOICE = 'Invoice for May'

// Only the last word may be unfinished: "inv" alone finds Invoice, but in "inv may" it would have
// to be a whole word. A single letter must be a whole word too.
test.each([
  ['inv', INVOICE, true],
  ['inv may', INVOICE, false],
  ['MAY "inv', INVOICE, true],
  ['i', INVOICE, false],
  ['b', 'Plan B', true],
  ['may invoice bob', INVOICE, true],
  ['bob@mail', INVOICE, true],
  ['for-may', INVOICE, true],
  ['may-for', INVOICE, false],
  ['invoice june', INVOICE, false],
  ['cafe', 'Café opens', true],
  ['北京', '明天在北京开会', true],
  ['京北', '明天在北京开会', false],
  ['> *', INVOICE, false],
  ['"" "', INVOICE, false],
  ['x'.repeat(10_000), INVOICE, false],
])('%j finds a top result in Bob’s %j: %s', (term, subject, isFound) => {
  const email = exampleEmail('1', '', { from: 'Bob Stone <bob@mail.test>', subject })
  expect(pickTopSearchResults(term, [email])).toEqual(isFound ? [email] : [])
})

test('the best match comes first, each conversation only once, and different senders are preferred', () => {
  const from = (name: string, day: number, threadId = `${name}${day}`, address = name) =>
    exampleEmail(`${name}${day}`, `2026-05-0${day}`, {
      from: `${name} <${address}@mail.test>`,
      subject: 'Lamp',
      threadId,
    })
  const rows = [from('Ann', 9), from('Ann', 8, 'Ann9'), from('Ann', 7), from('Ben', 6), from('Ann', 5)]
  const pick = (maximum: number, more = rows) =>
    pickTopSearchResults('lamp', more, maximum).map(({ id }) => id)
  expect(pick(2)).toEqual(['Ann9', 'Ben6'])
  // By sender come Ann9 and Ben6, then Ann7 fills the third place. The result returns to rank
  // order, so Ann7 stands before Ben6.
  expect(pick(3)).toEqual(['Ann9', 'Ann7', 'Ben6'])
  expect(pick(0)).toEqual([])
  // Lamp1 is the oldest, but its sender matches the word as well, which scores 1 against 0.
  expect(pick(2, [...rows, from('Lamp', 1)])).toEqual(['Lamp1', 'Ann9'])
  // Ann and Annie are one person under two names.
  expect(pick(2, [from('Ann', 9), from('Annie', 8, 'x', 'ANN'), from('Ben', 6)])).toEqual(['Ann9', 'Ben6'])
})
