import { expect, test } from 'vitest'
import { openEditorAtCaret } from '#tests/support/page/editor-at-caret.ts'
import { runKeepingListCaret } from './list-caret.ts'

/** The bar is the caret, before and after. */
const runAtCaret = (html: string, command: string): string => {
  const editor = openEditorAtCaret(html)
  runKeepingListCaret(editor, () => document.execCommand(command))
  getSelection()?.getRangeAt(0).insertNode(new Text('|'))
  return editor.innerHTML
}

test.for([
  ['insertUnorderedList', '<div>One <b>tw|o</b></div>', '<ul><li>One <b>tw|o</b></li></ul>'],
  ['insertOrderedList', 'a<br>on|e<br>b', 'a<br><ol><li>on|e</li></ol>b'],
  ['insertUnorderedList', '<ul><li>a</li></ul>on|e', '<ul><li>a</li><li>on|e</li></ul>'],
  ['insertUnorderedList', '|one', '<ul><li>|one</li></ul>'],
  ['insertUnorderedList', '<ul><li>on|e</li></ul>', 'on|e'],
] as const)('%s keeps the caret in its word: %s', ([command, html, expected]) => {
  expect(runAtCaret(html, command)).toBe(expected)
})
