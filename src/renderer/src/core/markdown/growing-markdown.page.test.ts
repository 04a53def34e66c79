import { expect, test } from 'vitest'
import { createGrowingMarkdown } from './growing-markdown.ts'
import { renderMarkdown } from './render-markdown.ts'

const ANSWER = `# Plan

First words
in two lines
---

1. one

2. two

   more of it

   - inner
3. three

10 things: a list that ends

> quoted
still quoted

| a | b |
| - | - |
| 1 | [x](https://x.example) |

\`\`\`js
let a

# no heading
\`\`\`

    indented

    code

* * *
- last
`

test('at each letter the parts are the text so far, and those that are finished stay', () => {
  const markdown = createGrowingMarkdown()
  let previous: readonly string[] = []
  for (let length = 1; length <= ANSWER.length; length++) {
    const source = ANSWER.slice(0, length)
    const parts = markdown.grow(source)
    expect(parts.join(''), source).toBe(renderMarkdown(source))
    const finished = previous.slice(0, -2)
    expect(parts.slice(0, finished.length), source).toEqual(finished)
    previous = parts
  }
  expect(previous.length).toBe(10)
  expect(markdown.finish(ANSWER)).toEqual(previous)
})

test('a link whose address comes later opens in the end, and a text that has changed is read anew', () => {
  const markdown = createGrowingMarkdown()
  markdown.grow('See [a][1].\n\nRest\n\n')
  const source = 'See [a][1].\n\nRest\n\n[1]: https://x.example'
  expect(markdown.grow(source).join('')).not.toContain('<a')
  expect(markdown.finish(source)).toEqual([renderMarkdown(source)])
  expect(markdown.grow('Other\n\nwords').join('')).toBe('<p>Other</p>\n<p>words</p>\n')
})
