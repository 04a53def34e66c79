/*
 * Checks the chosen side and height for a control 28 pixels tall, mostly around the points where
 * the choice changes.
 */
import { expect, test } from 'vitest'
import { computeMovePickerGeometry } from './move-picker-place.ts'

// First row: 1000 - 628 - 12 = 360 below, the full preferred height, so the larger space above
// does not win.
test.for([
  ['room on both sides, more of it above', 600, 1000, 'below', 360],
  ['the bottom of the window', 832, 900, 'above', 360],
  ['a little more room above', 250, 500, 'above', 238],
  ['a tie', 236, 500, 'below', 224],
  ['just enough room', 100, 300, 'below', 160],
  ['too little room on either side', 101, 300, 'overlap', 284],
  ['a control that has scrolled out of the window', -200, 300, 'below', 288],
] as const)('%s', ([, top, windowHeight, placement, maxHeight]) => {
  expect(computeMovePickerGeometry({ top, bottom: top + 28 }, windowHeight)).toEqual({ placement, maxHeight })
})
