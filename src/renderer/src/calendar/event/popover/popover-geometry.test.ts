/*
 * Checks where the card lands, against a table of cases in which one condition changes at a time.
 * Each row calls `place`, which fills in fixed sizes, and compares its text with the expected one.
 * Left, top and greatest height are checked together, so a case about one side also guards the
 * other values.
 */
import { expect, test } from 'vitest'
import { computePopoverGeometry } from './popover-geometry.ts'

type Input = Parameters<typeof computePopoverGeometry>[0]

/**
 * Smaller than the window of 1100 by 800 on every side, so that the pane's edges decide and not
 * the window's.
 */
const PANE = { top: 100, left: 200, right: 1000, bottom: 700 }
/**
 * Places a card of width 300 beside an element of width 80, with a margin of 10, 20 below, and 5 beside the element.
 */
const place = (
  left: number,
  top: number,
  { cardHeight = 200, bounds = PANE }: Partial<Pick<Input, 'cardHeight' | 'bounds'>> = {},
): string => {
  const geometry = computePopoverGeometry({
    trigger: { left, top, right: left + 80 },
    viewportWidth: 1100,
    viewportHeight: 800,
    cardHeight,
    cardWidth: 300,
    viewportPadding: 10,
    viewportBottomPadding: 20,
    triggerOffset: 5,
    bounds,
  })
  return `${geometry.left}, ${geometry.top}, at most ${geometry.maxHeight}`
}

// The card fits on the right up to a left edge of 605: 605 + 80 + 5 = 690, and 690 + 300 + 10 is
// exactly 1000. At 606 it changes sides, to 606 - 5 - 300 = 301. The usual height is 700 - 20 -
// 100 - 10 = 570. The low pane would leave only 70, so the minimum of 160 applies.
test.each([
  ['to the right, level with its element', place(300, 250), '385, 250, at most 570'],
  ['just fitting there', place(605, 250), '690, 250, at most 570'],
  ['to the left for want of room', place(606, 250), '301, 250, at most 570'],
  [
    'over the element where neither side has room',
    place(450, 250, { bounds: { ...PANE, right: 700 } }),
    '390, 250, at most 570',
  ],
  ['moved up by its height', place(300, 650), '385, 480, at most 570'],
  ['below the upper edge', place(300, 40), '385, 110, at most 570'],
  ['at the upper edge when it is too tall', place(300, 300, { cardHeight: 900 }), '385, 110, at most 570'],
  [
    'in a pane narrower than itself',
    place(300, 250, { bounds: { ...PANE, right: 400 } }),
    '210, 250, at most 570',
  ],
  [
    'in a pane that reaches out of the window',
    place(900, 700, { bounds: { top: -50, left: -50, right: 5000, bottom: 5000 } }),
    '595, 580, at most 770',
  ],
  ['in a low pane', place(300, 100, { bounds: { ...PANE, bottom: 200 } }), '385, 110, at most 160'],
  ['without a pane', place(300, 650, { bounds: null }), '385, 580, at most 770'],
  ['in a pane without a size', place(300, 650, { bounds: { ...PANE, right: 200 } }), '385, 580, at most 770'],
  [
    'in a pane at no place',
    place(300, 650, { bounds: { ...PANE, top: Number.NaN } }),
    '385, 580, at most 770',
  ],
])('the card is placed %s', (_, placed, expected) => {
  expect(placed).toBe(expected)
})
