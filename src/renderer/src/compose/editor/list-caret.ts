// The browser's list commands sometimes throw the caret back to the start of its line.

import { listTextNodes } from '#renderer/core/html/dom-access.ts'
import { elementAt } from './element-at.ts'

/** Runs a list command. A caret that it throws back returns to where it was in its line. */
export const runKeepingListCaret = (editor: Element, runCommand: () => void): void => {
  const selection = getSelection()
  const offset = selection && editor.contains(selection.anchorNode) ? caretOffsetInParagraph(selection) : null
  runCommand()
  if (!selection || !offset || !editor.contains(selection.anchorNode)) return
  if (caretOffsetInParagraph(selection) !== 0) return

  const range = selection.getRangeAt(0)
  const item = elementAt(range.startContainer)?.closest('li')
  const position = item && editor.contains(item) ? positionAfter(item, range, offset) : null
  if (position) selection.collapse(position.node, position.offset)
}

/** None without a caret. */
const caretOffsetInParagraph = (selection: Selection): number | null => {
  if (selection.rangeCount === 0 || !selection.isCollapsed) return null
  const { startContainer, startOffset } = selection.getRangeAt(0)
  selection.modify('extend', 'backward', 'paragraphboundary')
  const { length } = selection.getRangeAt(0).toString()
  selection.collapse(startContainer, startOffset)
  return length
}

/** The place that lies so many characters behind the start of the range. */
const positionAfter = (
  scope: Element,
  range: Range,
  count: number,
): Readonly<{ node: Text; offset: number }> | null => {
  let remaining = count
  for (const node of listTextNodes(scope)) {
    if (range.comparePoint(node, node.length) < 0) continue
    const start = node === range.startContainer ? range.startOffset : 0
    if (start + remaining <= node.length) return { node, offset: start + remaining }
    remaining -= node.length - start
  }
  return null
}
