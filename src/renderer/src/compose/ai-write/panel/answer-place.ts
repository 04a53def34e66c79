// Whether an answer continues a line of the message or begins one of its own.

import { elementAt } from '../../editor/element-at.ts'
import { AI_WRITE_BLOCK_CONTENT_SELECTOR, AI_WRITE_LINE_CONTENT_SELECTOR } from '../marks.ts'
import type { AiWriteSession } from '../session/session-state.ts'

/** Whether there is text on both sides of the panel, or of what the answer replaces. */
export const isInsideLine = (session: AiWriteSession, editor: Element): boolean => {
  const { state, anchorEl, savedRange, hasTextSelection } = session
  if (state.kind === 'closed' || !anchorEl) return false
  const [before, after] = [document.createRange(), document.createRange()]
  if (hasTextSelection && savedRange) {
    const { startContainer, startOffset, endContainer, endOffset } = savedRange
    before.selectNodeContents(findBlock(startContainer, editor))
    before.setEnd(startContainer, startOffset)
    after.selectNodeContents(findBlock(endContainer, editor))
    after.setStart(endContainer, endOffset)
  } else {
    // The panel may stand between the halves of a paragraph.
    const { beforeEl = null, afterEl = null } = state.split ?? {}
    before.selectNodeContents(beforeEl ?? findBlock(anchorEl.parentNode, editor))
    after.selectNodeContents(afterEl ?? findBlock(anchorEl.parentNode, editor))
    if (!beforeEl) before.setEndBefore(anchorEl)
    if (!afterEl) after.setStartAfter(anchorEl)
  }
  return endsWithText(before) && beginsWithText(after)
}

const findBlock = (node: Node | null, editor: Element): Element => {
  const block = elementAt(node)?.closest(AI_WRITE_BLOCK_CONTENT_SELECTOR)
  return block && editor.contains(block) ? block : editor
}

const endsWithText = (range: Range): boolean => {
  const { line, breaks } = copyLines(range)
  // A line break inside a block belongs to that block, and the block itself ends the line.
  const last = [...breaks].findLast(
    ({ parentElement }) => !parentElement?.closest(AI_WRITE_BLOCK_CONTENT_SELECTOR),
  )
  if (last) line.setStartAfter(last)
  return line.toString().trim() !== ''
}

const beginsWithText = (range: Range): boolean => {
  const { line, breaks } = copyLines(range)
  const first = breaks.item(0)
  if (first) line.setEndBefore(first)
  return line.toString().trim() !== ''
}

const copyLines = (range: Range) => {
  const copy = range.cloneContents()
  const line = document.createRange()
  line.selectNodeContents(copy)
  return { line, breaks: copy.querySelectorAll(AI_WRITE_LINE_CONTENT_SELECTOR) }
}
