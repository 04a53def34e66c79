/*
 * Checks the order of preference: a rarely used colour unlike those to avoid, then any unused one,
 * then the palette in turn.
 */
import { expect, test } from 'vitest'
import { pickColleagueColor } from './overlay-colours.ts'

const [RED, GREEN, BLUE] = ['#d50000', '#0b8043', '#3f51b5']
const PALETTE = [RED, GREEN, BLUE]
// The tinted distances to the red are just below and just above the limit.
const [NEAR_RED, FAR_FROM_RED] = ['#d57000', '#d57100']

// The limit is 18: a green channel of 112 gives 112 × 0.16 = 17.92, and 113 gives 18.08.
test.each([
  ['nothing is used', [], [], RED],
  ['some are used more often', ['#D50000', RED, GREEN, BLUE], [], GREEN],
  ['one is like a calendar of the user', [], [NEAR_RED], GREEN],
  ['a calendar has quite another colour, or none', [], [FAR_FROM_RED, 'red', ''], RED],
  ['all are like calendars', [RED], PALETTE, GREEN],
  ['all are like calendars and used', [RED, GREEN, BLUE, RED], PALETTE, GREEN],
] as const)('the next colour when %s', (_, used, avoided, expected) => {
  expect(pickColleagueColor(PALETTE, used, avoided)).toBe(expected)
})
