/*
 * Checks in one pass over a mixed text that only words survive, joined by single blanks, and that
 * null counts as empty.
 */
import { expect, test } from 'vitest'
import { plainMarkdownExcerpt } from './plain-excerpt.ts'

test('an excerpt keeps the words of the text and drops the Markdown characters', () => {
  const source = '# Plan\n\n- **Beans** [first](https://example.com)\n- `peas`\n\n<b>then</b> ![](x.png) rest'
  expect(plainMarkdownExcerpt(source)).toBe('Plan Beans first peas then rest')
  expect(plainMarkdownExcerpt(null)).toBe('')
})
