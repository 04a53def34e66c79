/*
 * Checks the ledger with a clock that the test sets itself, and the removal check with strings
 * whose letters stand for ids.
 */
import { expect, test } from 'vitest'
import { createRemovedIdLedger, isPureRemoval } from './removed-ids.ts'

test('ids that were removed after a mark are remembered until they return or are old', () => {
  let now = 0
  const ledger = createRemovedIdLedger(60_000, () => now)
  ledger.add(['before'])
  const mark = ledger.mark()
  ledger.add(['gone', 'undone'])
  ledger.forget(['undone'])
  expect(['before', 'gone', 'undone', 'other'].filter(id => ledger.removedSince(id, mark))).toEqual(['gone'])

  // One millisecond more than the retention of 60000, so this `add` drops `before` and `gone`, and
  // only `late` remains.
  now = 60_001
  ledger.add(['late'])
  expect([ledger.size(), ledger.removedSince('gone', mark)]).toEqual([1, false])
})

test.each([
  ['abcd', 'bd', true],
  ['abcd', '', true],
  ['abcd', 'abcd', false],
  ['abcd', 'db', false],
  ['abcd', 'abx', false],
  ['ab', 'abc', false],
])('from %j to %j something was only removed: %s', (before, after, isRemoval) => {
  expect(isPureRemoval([...before], [...after])).toBe(isRemoval)
})
