/*
 * Checks that a hint counts once for each row and snooze time, and that different conversations
 * never share a row key.
 */
import { expect, test } from 'vitest'
import { countHistoryTooltipImpression, resurfaceChipKey } from './resurfaced.ts'

test('the hint of a former snooze counts once for each conversation and time', () => {
  const counted = new Set<string>()
  // Without a separator both keys would read "abc", and the second row would not count.
  const rows = [resurfaceChipKey('a', 'bc'), resurfaceChipKey('ab', 'c')]
  const count = (snoozedUntil: string) =>
    rows.map(row => countHistoryTooltipImpression(counted, row, snoozedUntil))
  expect([count('monday'), count('monday'), count('friday')]).toEqual([
    [true, true],
    [false, false],
    [true, true],
  ])
})
