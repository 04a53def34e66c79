import { expect, test } from 'vitest'
import { chooseOverflowedKeys } from './format-bar-overflow.ts'

const WIDTHS = new Map([
  ['fontSize', 72],
  ['bold', 28],
  ['indent', 28],
  ['alignRight', 28],
])

test.for([
  [228, []],
  // With one pixel less, the button of the menu needs room too.
  [227, ['alignRight']],
  [224, ['alignRight']],
  [223, ['alignRight', 'indent']],
  [10, ['alignRight', 'indent', 'bold']],
] as const)('a bar of %i pixels moves %j into its menu', ([width, keys]) => {
  expect([...chooseOverflowedKeys(WIDTHS, width)]).toEqual(keys)
})
