/*
 * Checks that sorting keeps the content of a bundle, and that a file which would lose a key is
 * refused.
 */
import { expect, test } from 'vitest'
import { compareMessages } from './check-messages.ts'
import { sortLocaleFile } from './sort-messages.ts'

test('keys are sorted at every depth, in the order that the check requires', () => {
  const bundle = {
    mail: { to: 'To "{name}"', toAll: 'All', toast: 'Sent', cc: 'Cc' },
    app: { 9: 'a', 10: 'b' },
  }
  const sorted = JSON.parse(sortLocaleFile(JSON.stringify(bundle)) ?? '')
  // `toEqual` ignores the order of keys, so only the next expectation checks the order.
  expect(sorted).toEqual(bundle)
  expect(compareMessages({ 'en-US': sorted }).faults).toEqual([])
})

test('a file with a duplicate key is not rewritten', () => {
  // The source has six strings but the parsed and sorted text only three, `mail`, `cc` and `Cc`,
  // so the counts differ.
  expect(sortLocaleFile('{ "mail": { "to": "To" }, "mail": { "cc": "Cc" } }')).toBeUndefined()
})
