/*
 * Runs the browser's own commands for lists, indents and alignment through runKeepingListCaret,
 * and compares the markup with bars set where the selection ended up. One comparison thus covers
 * both the effect of the command and the repaired place.
 */
import { expect, test } from 'vitest'
import { openEditorAtCaret } from '#tests/support/page/editor-at-caret.ts'
import { runKeepingListCaret } from './list-caret.ts'

/** The bar is the caret before and after the command; two bars mark a selection. */
const runAtCaret = (html: string, command: string): string => {
  const editor = openEditorAtCaret(html)
  runKeepingListCaret(editor, () => document.execCommand(command))
  const range = getSelection()?.getRangeAt(0)
  // A selection gets its first bar at the start; the range then collapses to its end for the other
  // one.
  if (!range?.collapsed) range?.cloneRange().insertNode(new Text('|'))
  range?.collapse(false)
  range?.insertNode(new Text('|'))
  return editor.innerHTML
}

const inCell = (html: string) =>
  `<table><tbody><tr><td>first</td><td>${html}</td></tr><tr><td>last</td></tr></tbody></table>`

// In the cell with two items the selection runs from letter 5 to 11, behind the five of "first".
// Letter 5 is both the end of "first" and the start of "one"; a selection must start at the
// latter.
test.for([
  ['insertUnorderedList', '<div>One <b>tw|o</b></div>', '<ul><li>One <b>tw|o</b></li></ul>'],
  ['insertOrderedList', 'a<br>on|e<br>b', 'a<br><ol><li>on|e</li></ol>b'],
  ['insertUnorderedList', '<ul><li>a</li></ul>on|e', '<ul><li>a</li><li>on|e</li></ul>'],
  ['insertUnorderedList', '|one', '<ul><li>|one</li></ul>'],
  ['insertUnorderedList', '<ul><li>on|e</li></ul>', 'on|e'],
  [
    'indent',
    inCell('one|'),
    inCell('<blockquote style="margin: 0 0 0 40px; border: none; padding: 0px;">one|</blockquote>'),
  ],
  ['insertOrderedList', inCell('|one|'), inCell('<ol><li>|one|</li></ol>')],
  ['insertUnorderedList', inCell('<ul><li>|one</li><li>two|</li></ul>'), inCell('|one<br>two|')],
  ['justifyRight', `${inCell('a')}one|`, `${inCell('a')}<div style="text-align: right;">one|</div>`],
] as const)('%s keeps the selection in its words: %s', ([command, html, expected]) => {
  expect(runAtCaret(html, command)).toBe(expected)
})
