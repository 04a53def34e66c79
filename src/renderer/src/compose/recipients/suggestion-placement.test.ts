/*
 * Checks on which side of its anchor the list opens, how high it may grow, and how it is kept
 * inside the window.
 */
import { expect, test } from 'vitest'
import { fitSuggestionWidth, placeSuggestions } from './suggestion-placement.ts'

// In the second row 150 px above is more than the 100 below, but not over 160, so the list stays
// below, with its height raised to 120.
test.each([
  [300, 200, { top: '304px', translate: '0 -100%', maxHeight: '300px' }],
  [150, 100, { top: '192px', translate: 'none', maxHeight: '120px' }],
  [200, 600, { top: '242px', translate: 'none', maxHeight: '320px' }],
])('with %d px above and %d px below the list stands at %j', (above, below, style) => {
  const anchor = { top: above + 8, bottom: above + 38, left: 10.4, width: 200 }
  expect(placeSuggestions(anchor, anchor.bottom + below + 8)).toEqual({
    ...style,
    left: '10px',
    width: '200px',
  })
})

test.each([
  ['in the open', 100, 900, { left: 100, width: 320 }],
  ['at the right edge', 850, 900, { left: 672, width: 220 }],
  ['left of the window', -20, 900, { left: 8, width: 320 }],
  ['in a narrow window', 100, 200, { left: 8, width: 220 }],
])('for a word %s the list stays in the window', (_, left, windowWidth, place) => {
  expect(fitSuggestionWidth({ top: 10, bottom: 30, left, width: 15 }, windowWidth)).toEqual({
    top: 10,
    bottom: 30,
    ...place,
  })
})
