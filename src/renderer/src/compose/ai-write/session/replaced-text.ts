// Sets aside the text that an answer would replace, so that a discard restores it exactly.

import { elementAt } from '../../editor/element-at.ts'
import { AI_WRITE_ANCHOR_SELECTOR, AI_WRITE_BLOCK_CONTENT_SELECTOR } from '../marks.ts'
import { countCutElements, hasVisibleContent, writeCuts } from './join-halves.ts'

const ROWS = 'table, thead, tbody, tfoot, tr'

/** The text to replace. Null where an answer has no place of its own, such as between two cells. */
export const findReplaceableRange = (selection: Range | null | undefined, editor: Element): Range | null => {
  if (!selection || selection.collapsed || !editor.contains(selection.commonAncestorContainer)) return null
  const range = widenToBlock(selection, editor)
  return elementAt(range.commonAncestorContainer)?.matches(ROWS) ? null : range
}

/** Moves the text into `replaced`, and puts that with `generated` where the text stood. */
export const setTextAside = (range: Range, replaced: HTMLElement, generated: HTMLElement): void => {
  const { commonAncestorContainer: common, startContainer, endContainer } = range
  writeCuts(replaced, {
    start: countCutElements(startContainer, common),
    end: countCutElements(endContainer, common),
  })
  // The nodes are moved and not copied, so that undo finds them again.
  replaced.append(range.extractContents())
  range.insertNode(generated)
  generated.before(replaced)
}

/**
 * Widens a selection to the whole block when all of its text is selected, because the user means the paragraph or list
 * then.
 */
export const widenToBlock = (selection: Range, editor: Element): Range => {
  const range = selection.cloneRange()
  const around = elementAt(range.commonAncestorContainer)
  const block = around?.closest(
    around.matches(`${ROWS}, ul, ol, dl`) ? 'table, ul, ol, dl' : AI_WRITE_BLOCK_CONTENT_SELECTOR,
  )
  if (!block || block === editor || !editor.contains(block) || block.matches('li, dt, dd, td, th'))
    return range
  if (block.querySelector(AI_WRITE_ANCHOR_SELECTOR)) return range
  const [before, after] = [range.cloneRange(), range.cloneRange()]
  before.setStart(block, 0)
  before.setEnd(range.startContainer, range.startOffset)
  after.setStart(range.endContainer, range.endOffset)
  after.setEnd(block, block.childNodes.length)
  if (![before, after].some(rest => rest.toString().trim() || hasVisibleContent(rest.cloneContents())))
    range.selectNode(block)
  return range
}
