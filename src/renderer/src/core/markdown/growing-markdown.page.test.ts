/*
 * Compares the parts that growing Markdown returns with a rendering of the same text in one go.
 * The tests also cover what the parts promise beyond that: finished ones stay, late link addresses
 * take effect, remote pictures stay out, and long tables remain quick.
 */
import { expect, test } from 'vitest'
import { createGrowingMarkdown } from './growing-markdown.ts'
import { renderMarkdown } from './render-markdown.ts'

/**
 * Many lines here change meaning as they grow or by what surrounds them: `---` turns the paragraph
 * above into a heading, and "10" could still become another list item until "things" follows.
 */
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
| - | :-: |
| 1 | [x](https://x.example) |
| <tbody> \\| | \`|\` | more |
| <br> |
no cell
- a list

| c |
| - |
| 3 |

| no row |

\`\`\`js
let a

# no heading
\`\`\`

    indented

    code

* * *
- last
`

test('after each letter the parts make up the text so far, and finished parts stay the same', () => {
  const markdown = createGrowingMarkdown()
  let previous: readonly string[] = []
  for (let length = 1; length <= ANSWER.length; length++) {
    const source = ANSWER.slice(0, length)
    const parts = markdown.grow(source)
    expect(parts.join(''), source).toBe(renderMarkdown(source))
    // The last two parts may still change with the next letter, so only those before them are
    // compared.
    const finished = previous.slice(0, -2)
    expect(parts.slice(0, finished.length), source).toEqual(finished)
    previous = parts
  }
  expect(previous.length).toBe(13)
  expect(markdown.finish(ANSWER)).toEqual(previous)
})

test('a growing text with Windows line breaks gives the same result', () => {
  const source = '- one\r\n\r\ntwo\r\n1. '
  expect(createGrowingMarkdown().grow(source).join('')).toBe(renderMarkdown(source))
})

test('a link works once its address has arrived, and a changed text is parsed again', () => {
  const markdown = createGrowingMarkdown()
  markdown.grow('See [a][1].\n\nRest\n\n')
  const source = 'See [a][1].\n\nRest\n\n[1]: https://x.example'
  // The address stands in a later block than the link, and `grow` renders blocks separately.
  // `finish` sees `]:`, finds that the whole renders differently, and returns it as a single part.
  expect(markdown.grow(source).join('')).not.toContain('<a')
  expect(markdown.finish(source)).toEqual([renderMarkdown(source)])
  // This text doesn't start with the finished source, so all kept state is dropped.
  expect(markdown.grow('Other\n\nwords').join('')).toBe('<p>Other</p>\n<p>words</p>\n')
})

test('no picture from outside loads by itself', () => {
  const markdown = createGrowingMarkdown()
  const picture = '![code 4711](https://x.example/?4711)'
  const source = `${picture}\n\n| a |\n| - |\n| ${picture} |\n| b |\n`
  // The `s` flag lets the lookahead search beyond line breaks, through the whole part.
  for (const part of [...markdown.grow(source), ...markdown.finish(source)])
    expect(part).toMatch(/^(?!.*<img).*\[code 4711\]/s)
})

test('a long table takes little time for each new word, and ends up complete', () => {
  const row = '| 4 | Load table | **5.0** kN/m² | `tables.pdf` | open | Mira |\n'
  let source = `| a | b | c | d | e | f |\n${'| - '.repeat(6)}|\n${row.repeat(5000)}`
  const markdown = createGrowingMarkdown()
  const msOf = (work: () => unknown): number => {
    const start = performance.now()
    work()
    return performance.now() - start
  }
  // The first call renders all 5000 rows and isn't timed; only the small additions after it are.
  markdown.grow(source)
  const pieces = ['| 5 ', '| Lo', 'ad |\n', '| 6 |\n'].map(piece => {
    source += piece
    return msOf(() => markdown.grow(source))
  })
  const wholeMs = msOf(() => renderMarkdown(source))
  // The fastest piece counts, so a random pause in one of them can't fail the test.
  expect(Math.min(...pieces)).toBeLessThan(wholeMs / 5)
  // Comparing to a boolean keeps a failure from printing both huge strings.
  expect(markdown.finish(source).join('') === renderMarkdown(source)).toBe(true)
})
