/*
 * Checks how many chips stay on one line, with cases that lie a pixel apart at each limit. The
 * cases give the widths of the row or strip, and the chips themselves are 100 pixels wide
 * throughout.
 */
import { expect, test } from 'vitest'
import { fitAttachments, fitRecipients } from './fit-one-line.ts'

const chipsOf = (count: number): number[] => Array.from({ length: count }, () => 100)

// In pixels, the label and its gap take 20, the label of Cc 36, the overflow button 44, and n chips 104 n - 4.
test.each([
  ['no recipients', { row: 500, toCount: 0, ccCount: 0 }, 0, false],
  ['all fit exactly', { row: 328, toCount: 3, ccCount: 0 }, 3, false],
  ['one pixel less', { row: 327, toCount: 3, ccCount: 0 }, 2, false],
  ['the overflow button costs a chip', { row: 371, toCount: 9, ccCount: 0 }, 2, false],
  ['folder chips take their room', { row: 328, toCount: 3, ccCount: 0, folderChips: 60 }, 1, false],
  ['not even one fits', { row: 50, toCount: 3, ccCount: 0 }, 1, false],
  ['To and Cc fit exactly', { row: 364, toCount: 2, ccCount: 1 }, 3, true],
  ['some of Cc fit', { row: 408, toCount: 2, ccCount: 5 }, 3, true],
  ['the room of the Cc label goes to To', { row: 372, toCount: 4, ccCount: 1 }, 3, false],
  ['but never to a chip of Cc', { row: 372, toCount: 2, ccCount: 5 }, 2, false],
])('recipients: %s', (_, { ccCount, ...widths }, visibleRecipientCount, showInlineCcLabel) => {
  // One list holds the chips of To and then those of Cc, so `toCount` alone tells where Cc begins.
  const chips = chipsOf(widths.toCount + ccCount)
  // `widths` is spread last, so that the `folderChips` of a case replaces the 0.
  expect(fitRecipients({ label: 16, ccLabel: 20, folderChips: 0, chips, ...widths })).toEqual({
    visibleRecipientCount,
    showInlineCcLabel,
  })
})

// Three chips with gaps of 8 take 316. Beside the button, which reserves 64, that strip has 252
// left, enough for two.
test.each([
  ['none', 0, 300, 0],
  ['the last needs no room for the button', 3, 316, 3],
  ['one pixel less', 3, 315, 2],
  ['the button costs a chip', 4, 316, 2],
  ['one that is wider than the strip', 1, 99, 0],
])('attachments: %s', (_, count, strip, expected) => {
  expect(fitAttachments(chipsOf(count), strip)).toBe(expected)
})
