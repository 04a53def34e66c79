/*
 * Puts a caret into an editor, asks which separator a deletion there would take, and compares the
 * HTML after removal, undo and redo. The tables of cases cover the search and the removal alone.
 * The later tests add the history: one connects it to the editor's events and presses keys, the
 * others call it directly. The history goes by the HTML, so it must get `innerHTML` as it is after
 * a removal.
 */
import { expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { openEditorAtCaret } from '#tests/support/page/editor-at-caret.ts'
import { SeparatorHistory } from './separator-history.ts'
import { findSeparatorAtCaret, removeSeparator, separatorDirectionForInputType } from './separators.ts'

const RULE = 'border-top: 1px solid red'

/**
 * Gives no hit for an input type that is no deletion, such as `insertText`, so typing goes on to
 * the browser.
 */
const findFromCaret = (editor: Element, inputType: string) => {
  const { anchorNode, anchorOffset = 0 } = getSelection() ?? {}
  const direction = separatorDirectionForInputType(inputType)
  return anchorNode && direction && findSeparatorAtCaret(editor, anchorNode, anchorOffset, direction)
}

// In the third case the search climbs out of `i` and `p`, skips the line break, goes through the
// blank `div` and meets its top line on the way out.
test.for([
  // Of the block with the caret only the line is removed. Any other empty block is removed as a whole.
  ['Backward', `<p>a</p><p style="${RULE}"> |</p>`, '<p>a</p><p style=""> </p>'],
  ['Backward', `<p>a</p><p style="${RULE}"> |b</p>`, '<p>a</p><p style=""> b</p>'],
  ['Backward', `<p>a</p><div style="${RULE}"> <b> </b></div>\n<p><i>|b</i></p>`, '<p>a</p>\n<p><i>b</i></p>'],
  [
    'Forward',
    `<p>a| </p><div><hr hidden><div style="${RULE}"></div></div>b`,
    '<p>a </p><div><hr hidden=""></div>b',
  ],
  [
    'Backward',
    '<div style="border-bottom: 1px solid; color: red"><img></div>|b',
    '<div style="color: red"><img></div>b',
  ],
  [
    'Backward',
    `<p style="${RULE}; BORDER-TOP-color: blue; background: url(&quot;a;b&quot;); color: red">|b</p>`,
    '<p style="background: url(&quot;a;b&quot;); color: red">b</p>',
  ],
  [
    'Backward',
    '<p style="border-width: 1px 0px; border-style: solid;">|b</p>',
    '<p style="border-width: 1px 0px; border-style: none solid solid;">b</p>',
  ],
  [
    'Backward',
    '<style>.ruled { border-top: 1px solid !important }</style><p class="ruled">|b</p>',
    '<style>.ruled { border-top: 1px solid !important }</style><p class="ruled" style="border-top-style: none !important;">b</p>',
  ],
] as const)('a deletion takes the line and nothing else: %#', ([way, html, expected]) => {
  const editor = openEditorAtCaret(html)
  // Read back from the editor, because `html` still holds the caret mark and the browser writes
  // `hidden` with an empty value.
  const before = editor.innerHTML
  const hit = findFromCaret(editor, `deleteWord${way}`)
  if (!hit) throw new Error('No separator')
  const edit = removeSeparator(hit)
  expect(editor.innerHTML).toBe(expected)
  edit.undo()
  expect(editor.innerHTML).toBe(before)
  edit.redo()
  expect(editor.innerHTML).toBe(expected)
})

const RULED = `<div style="${RULE}"></div>`

// Visible content, list items and table cells end the search. A box with side borders and a line
// without colour or width are passed, and nothing else follows.
test.for([
  `${RULED}a|`,
  `${RULED}&nbsp;|`,
  `${RULED}<br>|`,
  `${RULED}<img>|`,
  `${RULED}<svg></svg>|`,
  `${RULED}<hr>|`,
  `${RULED}<span contenteditable="false"></span>|`,
  `${RULED}<span style="display: inline-block"></span>|`,
  `${RULED}<ul><li style="display: block">|a</li></ul>`,
  `${RULED}<table><tbody><tr><td>|a</td></tr></tbody></table>`,
  `<div style="${RULE}; border-left: 1px solid"></div>|`,
  `<div style="${RULE}; border-right: 1px solid"></div>|`,
  '<div style="border-top: 1px solid transparent"></div>|',
  '<div style="border-top: 0 solid"></div>|',
  `|${RULED}`,
  '<p>a</p><p>|b</p>',
])('what shows between caret and line is deleted as usual: %s', html => {
  expect(findFromCaret(openEditorAtCaret(html), 'deleteContentBackward')).toBeNull()
})

test('a line goes with one Backspace, comes back with undo, and leaves typing to the browser', async () => {
  const editor = openEditorAtCaret(`<p>a</p>${RULED}<p>|b</p>`)
  const history = new SeparatorHistory()
  const placeCaret = ({ node, offset }: { node: Node; offset: number }) =>
    getSelection()?.collapse(node, offset)
  editor.addEventListener('beforeinput', event => {
    const { anchorNode: node, anchorOffset: offset = 0 } = getSelection() ?? {}
    const hit = findFromCaret(editor, event.inputType)
    if (!hit || !node) return
    event.preventDefault()
    // The arguments are evaluated in order, so the separator is gone when `innerHTML` is read,
    // while node and offset date from before the removal.
    history.recordDelete(removeSeparator(hit), { node, offset }, editor.innerHTML)
  })
  editor.addEventListener('input', () => history.noteEdit())
  editor.addEventListener('keydown', event => {
    if (!event.ctrlKey || event.key.toLowerCase() !== 'z') return
    if (event.shiftKey ? history.redo(editor, placeCaret) : history.undo(editor, placeCaret))
      event.preventDefault()
  })
  const press = async (keys: string) => {
    await userEvent.keyboard(keys)
    return editor.innerHTML
  }
  const [undo, redo] = ['{Control>}z{/Control}', '{Control>}{Shift>}z{/Shift}{/Control}']
  const [ruled, plain] = [`<p>a</p>${RULED}<p>b</p>`, '<p>a</p><p>b</p>']

  expect(await press('{Backspace}')).toBe(plain)
  expect(await press(undo)).toBe(ruled)
  expect(await press(redo)).toBe(plain)
  expect(await press('c')).toBe('<p>a</p><p>cb</p>')
  // The entry was recorded for the HTML without `c`, so this undo is the browser's. Then the HTML
  // matches again, and the next undo restores the line.
  expect(await press(undo)).toBe(plain)
  expect(await press(undo)).toBe(ruled)
  expect(await press('c')).toBe(`<p>a</p>${RULED}<p>cb</p>`)
  expect(await press(undo)).toBe(ruled)
  // Typing has emptied the list for redo, so this step is left to the browser.
  expect(await press(redo)).toBe(`<p>a</p>${RULED}<p>cb</p>`)
})

test('the last twenty removals come back, each with its caret', () => {
  const editor = openEditorAtCaret(`${RULED.repeat(21)}<br>`)
  const history = new SeparatorHistory()
  // The caret starts at 21 and is one lower for each removal. The history holds 20 entries, so the
  // one for 21 is dropped, and undo begins with the one for 1.
  for (let offset = 21; offset > 0; offset--) {
    const hit = findSeparatorAtCaret(editor, editor, offset, 'backward')
    if (!hit) throw new Error('No separator')
    history.recordDelete(removeSeparator(hit), { node: editor, offset }, editor.innerHTML)
  }
  const carets: number[] = []
  const noteCaret = ({ offset }: { offset: number }) => void carets.push(offset)
  while (history.undo(editor, noteCaret));
  expect(carets).toEqual(Array.from({ length: 20 }, (_, index) => index + 1))
  // A removal moves what stands behind it forward, and the caret with it.
  expect(history.redo(editor, noteCaret)).toBe(true)
  // The last undo gave 20. Redo sets a range there and removes the child at index 19, which moves
  // the range to 19.
  expect(carets.at(-1)).toBe(19)
})

test('an undo that would reach only replaced elements is left to the browser', () => {
  // The removal remembers the `section` as the parent. New HTML replaces it, so undo changes only
  // the old `section`, the editor's HTML stays the same, and the history returns false.
  const editor = openEditorAtCaret(`<section>${RULED}<p>|b</p></section>`)
  const history = new SeparatorHistory()
  const hit = findFromCaret(editor, 'deleteContentBackward')
  if (!hit) throw new Error('No separator')
  history.recordDelete(removeSeparator(hit), { node: editor, offset: 0 }, editor.innerHTML)
  editor.innerHTML = String(editor.innerHTML)
  expect(history.undo(editor, () => undefined)).toBe(false)
})
