import { expect, test } from 'vitest'
import { plainMarkdownExcerpt } from './plain-excerpt.ts'

test('an excerpt has the words of the text and none of its signs', () => {
  const source = '# Plan\n\n- **Beans** [first](https://example.com)\n- `peas`\n\n<b>then</b> ![](x.png) rest'
  expect(plainMarkdownExcerpt(source)).toBe('Plan Beans first peas then rest')
  expect(plainMarkdownExcerpt(null)).toBe('')
})
