/*
 * Checks `measureRange` against the browser's own `getBoundingClientRect`, first for position and
 * then for speed. Both tests put their HTML into the live page, since only attached elements have
 * a layout to measure.
 */
import { expect, onTestFinished, test } from 'vitest'
import { fastestRun } from '#tests/support/page/fastest-run.ts'
import { measureRange } from './range-bounds.ts'

const show = (html: string): HTMLElement => {
  const body = document.body.appendChild(document.createElement('div'))
  // Runs after a failed test too, so that no leftover content shifts the next one.
  onTestFinished(() => body.remove())
  body.innerHTML = html
  return body
}

const rangeOf = (start: Node | null, startOffset: number, end: Node | null, endOffset: number): Range => {
  // The callers reach their nodes through optional chaining, so a changed markup ends here and not
  // in a misleading measurement.
  if (!start || !end) throw new Error('The text is missing')
  const range = document.createRange()
  range.setStart(start, startOffset)
  range.setEnd(end, endOffset)
  return range
}

test('a selection is found where the browser finds it, wherever it begins and ends', () => {
  const body = show(
    '<p>Hello <b>big</b> world</p><p><br></p><ul><li>one</li><li>two</li></ul><blockquote><p>three</p>four</blockquote>',
  )
  const [hello, empty, list, quote] = [...body.children]
  const text = hello?.firstChild ?? null
  const ranges = {
    'within a word': rangeOf(text, 1, text, 3),
    'to another element of the line': rangeOf(text, 2, hello?.lastChild ?? null, 4),
    'a paragraph, as a triple click selects it': rangeOf(text, 0, list?.firstChild?.firstChild ?? null, 0),
    'an empty line': rangeOf(empty ?? null, 0, empty ?? null, 1),
    'from a list into a quote': rangeOf(list?.lastChild ?? null, 0, quote?.lastChild ?? null, 2),
    everything: rangeOf(body, 0, body, body.childNodes.length),
  }
  for (const [name, range] of Object.entries(ranges)) {
    const { left, bottom, height } = range.getBoundingClientRect()
    const found = measureRange(range)
    // A precision of 0 accepts a difference below half a pixel. Of the height only whether there
    // is one is compared; top and width are not.
    expect([found.left, found.bottom, found.height > 0], name).toEqual([
      expect.closeTo(left, 0),
      expect.closeTo(bottom, 0),
      height > 0,
    ])
  }
})

test("a long thread of nested quotes takes a small part of the browser's own time", () => {
  const lines = '<p><span>A line of the answer</span></p>'.repeat(20)
  // No `blockquote` is closed, so the parser nests each in the one before: 400 levels with 20
  // paragraphs each, 8000 in all.
  const body = show(`<blockquote style="margin: 0 0 0 1px">${lines}`.repeat(400))
  const range = document.createRange()
  range.selectNodeContents(body)
  expect(measureRange(range).height).toBeGreaterThan(0)
  const browserMs = fastestRun(() => range.getBoundingClientRect())
  expect(fastestRun(() => measureRange(range))).toBeLessThan(browserMs / 3)
})
