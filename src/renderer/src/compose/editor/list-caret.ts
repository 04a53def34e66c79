// Repairs the selection after the browser's commands for lists, indents and alignment. They can put it into the wrong
// place: at the start of its line, or one letter off in a table and below it.

import { listTextNodes } from '#renderer/core/html/dom-access.ts'

/** Runs such a command, and puts the selection back to its words. */
export const runKeepingListCaret = (editor: Element, runCommand: () => void): void => {
  const before = readSelection(editor)
  const { length } = editor.textContent
  runCommand()
  const after = readSelection(editor)
  if (!before || !after || editor.textContent.length !== length) return
  if (after.start === before.start && after.end === before.end) return

  const start = findPlace(editor, before.start, before.isBeforeLetter)
  const end = before.end === before.start ? start : findPlace(editor, before.end, false)
  if (start && end) getSelection()?.setBaseAndExtent(start.node, start.offset, end.node, end.offset)
}

/** The ends of a selection, counted in letters from the start of the editor. */
type SelectedLetters = Readonly<{ start: number; end: number; isBeforeLetter: boolean }>

const readSelection = (editor: Element): SelectedLetters | null => {
  const selection = getSelection()
  const range = selection?.rangeCount ? selection.getRangeAt(0) : null
  if (!range || !editor.contains(range.commonAncestorContainer)) return null
  const textBefore = new Range()
  textBefore.setStart(editor, 0)
  textBefore.setEnd(range.startContainer, range.startOffset)
  const start = textBefore.toString().length
  return {
    start,
    end: start + range.toString().length,
    isBeforeLetter: !range.collapsed || range.startOffset === 0,
  }
}

/** Finds the place behind so many letters. Between two texts it is the start of the second, or the end of the first. */
const findPlace = (
  editor: Element,
  count: number,
  isBeforeLetter: boolean,
): Readonly<{ node: Text; offset: number }> | null => {
  let offset = count
  for (const node of listTextNodes(editor)) {
    if (isBeforeLetter ? offset < node.length : offset <= node.length) return { node, offset }
    offset -= node.length
  }
  return null
}
