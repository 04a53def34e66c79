/*
 * Checks that the blocks join to the same text and end at the best cut available.
 */
import { expect, test } from 'vitest'
import { splitIntoBlocks } from './text-blocks.ts'

// The leading "a" makes position 20,000 fall inside a surrogate pair, so that block ends at
// 19,999.
test.for([
  ['lines', 'a line of the log\n\n'.repeat(5000), /\n$/],
  ['one line of words', 'word '.repeat(10_000), / $/],
  ['one word', `a${'😀'.repeat(20_000)}`, /😀$/u],
  ['a short text', 'short\n', /^short\n$/],
] as const)('%s: every block is short and ends where a reader would cut', ([, text, end]) => {
  const blocks = splitIntoBlocks(text)
  expect(blocks.join('')).toBe(text)
  for (const block of blocks.slice(0, -1)) {
    expect(block.length).toBeLessThanOrEqual(20_000)
    expect(block).toMatch(end)
  }
})
