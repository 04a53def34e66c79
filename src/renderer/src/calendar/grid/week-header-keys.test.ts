/*
 * Runs a table of keys through weekHeaderTarget for a row of five days and compares each result in
 * words.
 */
import { expect, test } from 'vitest'
import { weekHeaderTarget } from './week-header-keys.ts'

test.each<[key: string, position: number, direction: 'ltr' | 'rtl', expected: string]>([
  ['ArrowLeft', 3, 'ltr', 'day 2'],
  ['ArrowRight', 3, 'ltr', 'day 4'],
  ['ArrowLeft', 3, 'rtl', 'day 4'],
  ['ArrowLeft', 0, 'ltr', 'day 4, range -1'],
  ['ArrowRight', 0, 'rtl', 'day 4, range -1'],
  ['ArrowRight', 4, 'ltr', 'day 0, range 1'],
  ['ArrowUp', 2, 'ltr', 'day 2, range -1'],
  ['ArrowDown', 2, 'rtl', 'day 2, range 1'],
  ['Home', 3, 'rtl', 'day 0'],
  ['End', 3, 'ltr', 'day 4'],
  ['Tab', 3, 'ltr', 'nowhere'],
  ['ArrowLeft', 5, 'ltr', 'nowhere'],
])('%s on day %d of five, in %s direction, moves to %s', (key, position, direction, expected) => {
  const target = weekHeaderTarget(key, position, 5, direction === 'rtl')
  // A shift of 0 adds no text. ArrowLeft on day 0 steps to -1, which wraps to "day 4, range -1";
  // position 5 is outside 0 to 4 and gives "nowhere".
  const shift = target?.shift ? `, range ${target.shift}` : ''
  expect(target ? `day ${target.position}${shift}` : 'nowhere').toBe(expected)
})
