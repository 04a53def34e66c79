// Handles every change of the body. Nothing here reads the whole body: a key press waits for it, and quotes reach 500
// KB.

import { isInsideAiWriteAnchor } from '../ai-write/marks.ts'
import type { ComposerContext } from '../composer-context.ts'
import { elementAt } from './element-at.ts'
import { startsLeftToRight } from './written-direction.ts'

export const createBodyInput = ({
  state,
  editor,
  aiWrite,
  bodyHasContent,
  bodyChanged,
  bodyEdited,
}: ComposerContext) => ({
  /** Call it after every change of the body, without an event for a change that a command has made. */
  onBodyInput(event?: Event): void {
    if (!editor.value || (event?.target instanceof Node && isInsideAiWriteAnchor(event.target))) return
    if (event instanceof InputEvent && event.inputType === 'insertParagraph')
      stampCaretBlockDirection(editor.value)
    void bodyChanged.trigger(event)
    if (!aiWrite.handleHostInput(event ?? new Event('input'))) return
    state.bodyIsEmpty = !bodyHasContent()
    state.bodyStartsLeftToRight = startsLeftToRight(editor.value)
    void bodyEdited.trigger()
  },
})

/**
 * Gives the paragraph of the caret the direction of the user's text, if it begins inside a quote of the other
 * direction.
 */
const stampCaretBlockDirection = (editor: HTMLElement): void => {
  const selection = editor.ownerDocument.getSelection()
  const start = selection?.rangeCount ? selection.getRangeAt(0).startContainer : null
  let block = elementAt(start)
  while (block && block !== editor && !isBlock(block)) block = block.parentElement
  if (!(block instanceof HTMLElement) || block === editor || !editor.contains(block)) return
  const wanted = getComputedStyle(editor).direction
  if (getComputedStyle(block).direction !== wanted) block.style.direction = wanted
}

const isBlock = (element: Element): boolean =>
  ['block', 'list-item'].includes(getComputedStyle(element).display)
