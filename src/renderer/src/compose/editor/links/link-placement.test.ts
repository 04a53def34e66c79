/*
 * Checks the card placement arithmetic as pure numbers, without a page: below the text, flipped
 * above it, pushed in from the right edge, and pinned to the gutter.
 */
import { expect, test } from 'vitest'
import { anchorForRect } from './link-placement.ts'

const CARD = { width: 320, height: 160 }
const WINDOW = { width: 1000, height: 700 }

// Near the lower edge, 620 + 4 = 624 lies past the lowest top of 700 - 8 - 160 = 532, so the card
// goes above, to 600 - 160 - 4 = 436.
test.each([
  ['below its text', { left: 100, top: 200, bottom: 220 }, CARD, { left: 100, top: 224 }],
  ['above text near the lower edge', { left: 100, top: 600, bottom: 620 }, CARD, { left: 100, top: 436 }],
  ['inside the right edge', { left: 900, top: 10.4, bottom: 30.4 }, CARD, { left: 672, top: 34 }],
  [
    'at the first corner when it is larger than the window',
    { left: -40, top: 300, bottom: 320 },
    { width: 1200, height: 900 },
    { left: 8, top: 8 },
  ],
])('the card stands %s', (_, text, card, expected) => {
  expect(anchorForRect(text, card, WINDOW)).toEqual(expected)
})
