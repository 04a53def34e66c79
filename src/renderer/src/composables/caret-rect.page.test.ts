/*
 * Measures carets in a real textarea and converts the pixels back into columns and lines, so the
 * expected places can be read off the text. Each field removes itself when its test finishes.
 */
import '#renderer/styles/all.css'
import { expect, onTestFinished, test } from 'vitest'
import { measureCaretRect } from './caret-rect.ts'

const showField = (value: string, style: string) => {
  const field = document.body.appendChild(document.createElement('textarea'))
  onTestFinished(() => field.remove())
  field.style.cssText = `position: fixed; inset: 40px auto auto 60px; font: 16px/20px monospace; border: 5px solid; ${style}`
  field.value = value
  return field
}

test('measures the caret in wrapped and scrolled text, and leaves no elements in the page', () => {
  // Ten characters fill a line, beside 16 pixels for the edges and 8 for the scrollbar.
  const field = showField('aaaa bbbbb cccc', 'padding: 3px; inline-size: calc(10ch + 25px); block-size: 36px')
  expect(field.scrollHeight).toBe(2 * 20 + 6)
  const elementCount = document.querySelectorAll('*').length
  // The distance between carets 0 and 1 is the width of one character in the monospace font.
  const signWidth = (measureCaretRect(field, 1)?.left ?? 0) - (measureCaretRect(field, 0)?.left ?? 0)
  const at = (caret: number) => {
    const rect = measureCaretRect(field, caret)
    if (!rect) throw new Error('The field shows')
    expect(rect.bottom - rect.top).toBe(20)
    // The text starts at 68 from the left (60 + 5 border + 3 padding) and at 48 from the top (40 +
    // 5 + 3).
    return [Math.round((rect.left - 68) / signWidth), Math.floor((rect.top - 48) / 20)]
  }
  expect([0, 4, 10, 11, 15].map(at)).toEqual([
    [0, 0],
    [4, 0],
    [10, 0],
    [0, 1],
    [4, 1],
  ])
  field.scrollTop = 20
  expect(at(15)).toEqual([4, 0])
  expect(document.querySelectorAll('*')).toHaveLength(elementCount)
})

test('a hidden field has no caret position', () => {
  expect(measureCaretRect(showField('text', 'display: none'), 2)).toBeNull()
})
