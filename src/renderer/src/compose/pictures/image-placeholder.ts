// Shows a picture of this device in the text at once, from its own bytes, while it uploads.

import type { ComposeAttachmentRef } from '#shared/types/compose.ts'
import { AI_WRITE_GENERATED_SELECTOR, isInsideAiWriteAnchor } from '../ai-write/marks.ts'
import { newClientId } from '../attachments/client-id.ts'
import type { ComposerContext } from '../composer-context.ts'
import type { createBodyInput } from '../editor/body-input.ts'
import type { createBodySelection } from '../editor/body-selection.ts'
import type { createCaretPlacement } from '../editor/caret-placement.ts'
import { captureRangeIn, restoreSelection } from '../editor/links/links.ts'
import { readImageDimensions, readTextWidth } from './image-sizes.ts'
import { buildPlaceholderImgHtml, insertHtmlAtCaret, newPendingId } from './inline-images.ts'
import type { createPictureUrls } from './picture-urls.ts'

type CaretNeeded = typeof createBodySelection | typeof createCaretPlacement
type Needed = CaretNeeded | typeof createBodyInput | typeof createPictureUrls

export const createImagePlaceholder = ({ state, editor, actions }: ComposerContext<Needed>) => ({
  /** Inserts the picture and returns its entry in the list of files. Null without an editor. */
  async insertInlineImagePlaceholder(file: File): Promise<ComposeAttachmentRef | null> {
    const size = await readImageDimensions(file)
    if (!editor.value) return null
    const src = actions.createPictureUrl(file) ?? undefined
    const pendingId = newPendingId()
    const maxWidth = readTextWidth(editor.value)
    const entry: ComposeAttachmentRef = {
      clientId: newClientId(),
      filename: file.name,
      mimeType: file.type || 'image/png',
      size: file.size,
      isInline: true,
      pendingId,
      status: 'uploading',
    }
    // Nothing may wait between these three steps: the watcher takes a picture without an entry for a pasted one.
    const html = buildPlaceholderImgHtml({ pendingId, filename: file.name, src, maxWidth, ...size })
    const caret = captureRangeIn(editor.value)?.startContainer
    const isCaretElsewhere = !caret || isInsideAiWriteAnchor(caret)
    if (isCaretElsewhere && editor.value.isConnected) insertWhereUserWrote(editor.value, html, actions)
    else insertWithoutFocus(editor.value, html)
    actions.onBodyInput()
    state.attachments = [...state.attachments, entry]
    return entry
  },
})

/**
 * Inserts the picture at the caret and leaves the focus where it is. The browser would move it into the text, while the
 * user may already be at a button or in a menu.
 */
const insertWithoutFocus = (body: HTMLElement, html: string): void => {
  const focused = document.activeElement as HTMLElement
  insertHtmlAtCaret(body, html)
  focused.focus({ preventScroll: true })
}

/**
 * Inserts the picture where the user wrote last. They stay in the field in which they are now. The end of the text
 * would be below the signature and the quote.
 */
const insertWhereUserWrote = (
  body: HTMLElement,
  html: string,
  actions: ComposerContext<CaretNeeded>['actions'],
): void => {
  const field = document.activeElement as HTMLElement
  const selected = captureRangeIn(field)
  // The browser would otherwise put the picture into a proposed answer, and a discard would delete both.
  const answer = body.querySelector(`${AI_WRITE_GENERATED_SELECTOR}:not([contenteditable])`)
  answer?.setAttribute('contenteditable', 'false')
  const last = actions.lastBodyRange()
  const range = last && !answer?.contains(last.startContainer) ? last : null
  range?.collapse()
  restoreSelection(body, range)
  if (!range) actions.parkCaretBeforeSignature()
  // A picture directly beside the answer would count as its first line, and accepting would then join the paragraphs.
  const caret = captureRangeIn(body)
  const isBesideAnswer = caret?.startContainer === body && body.childNodes[caret.startOffset] === answer
  insertHtmlAtCaret(body, isBesideAnswer ? `<div>${html}</div>` : html)
  answer?.removeAttribute('contenteditable')
  actions.rememberBodyRange()
  restoreSelection(field, selected)
}
