// Every change of the body comes through here. Nothing in it reads the whole body: a key press waits for it, and quotes
// reach 500 KB.

import { isInsideAiWriteAnchor } from '../ai-write/marks.ts'
import type { ComposerContext } from '../composer-context.ts'
import { hasBodyContent, hasHtmlContent } from './body-content-test.ts'
import { elementAt } from './element-at.ts'
import { startsLeftToRight } from './written-direction.ts'

type Needed =
  | 'bodyHasContent'
  | 'endTemplateUndo'
  | 'noteBodyEdit'
  | 'onBodyEdited'
  | 'readTranslatedBody'
  | 'refreshMentionTrigger'

export const createBodyInput = ({ state, editor, aiWrite, actions }: ComposerContext<Needed>) => ({
  bodyHasContent: (): boolean => (editor.value ? hasBodyContent(editor.value) : hasHtmlContent(state.body)),

  onBodyInput(event?: Event): void {
    if (!editor.value || (event?.target instanceof Node && isInsideAiWriteAnchor(event.target))) return
    if (event instanceof InputEvent && event.inputType === 'insertParagraph')
      stampCaretBlockDirection(editor.value)
    actions.noteBodyEdit(event)
    actions.endTemplateUndo()
    if (!aiWrite.handleHostInput(event ?? new Event('input'))) return
    state.bodyIsEmpty = !actions.bodyHasContent()
    state.bodyStartsLeftToRight = startsLeftToRight(editor.value)
    actions.refreshMentionTrigger()
    actions.onBodyEdited()
    // The preview closes when the text changes.
    if (state.showTranslatePreview) actions.readTranslatedBody()
  },
})

/** A paragraph that begins inside a quote of the other direction follows the user's text. */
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
