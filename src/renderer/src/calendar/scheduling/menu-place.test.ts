/*
 * Checks on which side of its button a picker's list opens, and how much height it gets.
 */
import { expect, test } from 'vitest'
import { placeMenuAt } from './menu-place.ts'

const WINDOW_HEIGHT = 600

// First row: the button ends at 128, so the list starts at 128 + 4 = 132 and has 600 - 128 - 4 - 8
// = 460 left. With the button at 286 both sides have 274, and a tie opens downwards.
test.each([
  ['fits below', 100, 300, { opensUpwards: false, top: '132px', maxHeight: '460px' }],
  ['fits only above', 500, 300, { opensUpwards: true, top: '196px', maxHeight: '488px' }],
  ['fits nowhere, more room below', 200, 900, { opensUpwards: false, top: '232px', maxHeight: '360px' }],
  ['fits nowhere, more room above', 400, 900, { opensUpwards: true, top: '8px', maxHeight: '388px' }],
  ['fits nowhere, as much room on both sides', 286, 900, { opensUpwards: false, top: '318px' }],
  ['a button below the window', 700, 300, { opensUpwards: true, top: '396px' }],
])('the position of a list that %s', (_words, buttonTop, height, expected) => {
  const anchor = { left: 40, width: 200, top: buttonTop, bottom: buttonTop + 28 }
  const { opensUpwards, style } = placeMenuAt(anchor, height, WINDOW_HEIGHT)
  expect({ opensUpwards, ...style }).toMatchObject({ left: '40px', width: '200px', ...expected })
})
