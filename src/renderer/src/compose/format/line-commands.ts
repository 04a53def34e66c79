// Runs the browser's commands for whole lines, but avoids HTML that is read differently when the message arrives.

import { isLineEmpty } from '../ai-write/host/empty-line-hint.ts'
import { elementAt } from '../editor/element-at.ts'
import { runKeepingListCaret } from '../editor/list-caret.ts'

const LIST_COMMANDS: readonly string[] = ['insertUnorderedList', 'insertOrderedList']
const LINE_COMMANDS: readonly string[] = [
  ...LIST_COMMANDS,
  'indent',
  'outdent',
  'justifyLeft',
  'justifyCenter',
  'justifyRight',
]

/** An indented line as the browser writes it. */
const INDENTED_LINE =
  '<blockquote style="margin: 0 0 0 40px; border: none; padding: 0px;"><div><br></div></blockquote>'

export const isLineCommand = (command: string): boolean => LINE_COMMANDS.includes(command)

/** Runs the command. Returns the body between its two undo steps, or null when it takes only one. */
export const runLineCommand = (editor: HTMLElement, range: Range, command: string): string | null => {
  // The browser's own command would put a second cell into the first.
  if (command === 'indent' && isOnEmptyLineOfCell(range)) {
    document.execCommand('insertHTML', false, INDENTED_LINE)
    return null
  }
  const between = LIST_COMMANDS.includes(command) ? replaceParagraphByDiv(editor, range) : null
  runKeepingListCaret(editor, () => document.execCommand(command))
  return between
}

/**
 * Turns the paragraph into a `div`, since the list would lie in it. A `p` cannot hold a list when the HTML is read
 * again, so the list would lose its font and colour.
 */
const replaceParagraphByDiv = (editor: HTMLElement, range: Range): string | null => {
  const paragraph = elementAt(range.startContainer)?.closest('p')
  if (!paragraph || !editor.contains(paragraph) || paragraph.closest('li')) return null
  runKeepingListCaret(editor, () => {
    getSelection()?.collapseToStart()
    document.execCommand('formatBlock', false, 'div')
  })
  return editor.innerHTML
}

const isOnEmptyLineOfCell = (range: Range): boolean => {
  const cell = elementAt(range.startContainer)
  return range.collapsed && cell instanceof HTMLTableCellElement && isLineEmpty(range, cell)
}
