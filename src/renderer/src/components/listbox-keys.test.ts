/*
 * Moves through one shared list by key and by typing, from a given active option.
 */
import { expect, test } from 'vitest'
import { findOptionByTyping, findOptionForKey } from './listbox-keys.ts'

const LABELS = ['Amman', 'Aachen', 'Lima', 'Lisbon', 'London', 'Évora', 'عمّان', 'Zagreb']
/**
 * Zagreb is disabled, so End and wrapping upwards stop at the option before it.
 */
const options = LABELS.map(label => ({ value: label, label, disabled: ['Lisbon', 'Zagreb'].includes(label) }))

test.each([
  ['Lima', 'ArrowDown', 'London'],
  ['عمّان', 'ArrowDown', 'Amman'],
  ['Amman', 'ArrowUp', 'عمّان'],
  [undefined, 'ArrowUp', 'عمّان'],
  ['Lima', 'Home', 'Amman'],
  ['Lima', 'End', 'عمّان'],
  ['Lima', 'Tab', undefined],
])('from %s, %s moves to %s', (active, key, expected) => {
  expect(findOptionForKey(options, active, key)?.value).toBe(expected)
})

// No label begins with "ll", so it counts as a repeated "l": the search starts after London and
// wraps to Lima. "LI" may stay on Lima.
test.each([
  ['Lima', 'l', 'London'],
  ['London', 'll', 'Lima'],
  ['Lima', 'LI', 'Lima'],
  ['Aachen', 'aa', 'Aachen'],
  ['Lima', 'ev', 'Évora'],
  ['Lima', 'عما', 'عمّان'],
  ['Lima', 'lis', undefined],
])('from %s, typing "%s" moves to %s', (active, typed, expected) => {
  expect(findOptionByTyping(options, active, typed)?.value).toBe(expected)
})
