// Takes pasted and dropped text and files into the message.

import { useEventListener } from '@vueuse/core'
import { shallowRef } from 'vue'
import { whenDragEnds } from '#renderer/components/drag-end.ts'
import { carriesFiles } from '#renderer/core/carries-files.ts'
import { removeClipboardComments } from '#renderer/core/html/clipboard-comments.ts'
import { getInlineStyle, listTextNodes, selectAll } from '#renderer/core/html/dom-access.ts'
import { normalizeEditorHtml, parseCanonicalHtml } from '#renderer/core/html/editor-html.ts'
import { convertForeignNewlines, convertStyledNewlinesToBr } from '#renderer/core/html/html-newlines.ts'
import { linkifyContainer, linkifyForPaste, singlePasteUrl } from '#renderer/core/html/link-detection.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { textFlavorShouldWin } from '#renderer/core/paste-flavour.ts'
import { useTracking } from '#renderer/core/telemetry/use-tracking.ts'
import { plainToHtml } from '#shared/mail/plain-html.ts'
import { isOnEmptyLine } from '../../ai-write/host/empty-line-hint.ts'
import { isInsideAiWriteAnchor } from '../../ai-write/marks.ts'
import { removeAiWriteMarks } from '../../ai-write/session/join-halves.ts'
import type { createAttachmentList } from '../../attachments/attachment-list.ts'
import type { createFileIntake } from '../../attachments/file-intake.ts'
import { sanitizePastedColors } from '../../body/color-scrub.ts'
import { findQuoteBoundary, isQuotedNode } from '../../body/quote-boundary.ts'
import type { ComposerContext } from '../../composer-context.ts'
import type { createFormatCommands } from '../../format/format-commands.ts'
import { dropHeldPictures, hasHeldPictures } from '../../pictures/held-pictures.ts'
import { insertHtmlAtCaret } from '../../pictures/inline-images.ts'
import { findSignature, unmarkSignatures } from '../../signatures/signature-placement.ts'
import type { createBodyInput } from '../body-input.ts'
import { removeIdleSpans } from '../idle-spans.ts'
import { writeFontIn } from '../inserted-font.ts'
import { removeLightTextColors } from '../light-text-colors.ts'
import { addLineAfterBox } from '../line-after-box.ts'
import { rangeAtPoint } from '../links/link-placement.ts'
import { applyLinkToRange, captureRangeIn, rangeForLinkEdit, restoreSelection } from '../links/links.ts'
import { keepOuterBlanks } from './pasted-blanks.ts'
import { replaceEmojiPictures } from './pasted-emoji.ts'
import { replaceHighlights } from './pasted-highlights.ts'
import { removePageLayout } from './pasted-layout.ts'
import { endWithEmptyLine, isAtLineEnd, wrapLooseLines } from './pasted-lines.ts'
import { appendRestOfLink, putCaretBeforeRestOfLink } from './pasted-links.ts'
import { embedLocalPictures, removeLostPictures } from './pasted-pictures.ts'
import { inlineStyleSheets } from './pasted-styles.ts'

type Needed =
  typeof createBodyInput | typeof createFileIntake | typeof createFormatCommands | typeof createAttachmentList

export const createPasteAndDrop = ({ state, editor, actions }: ComposerContext<Needed>) => {
  const { track } = useTracking()

  let isOwnDrag = false
  useEventListener(editor, 'dragstart', () => {
    isOwnDrag = true
    whenDragEnds(() => {
      isOwnDrag = false
    })
  })
  /**
   * Whether a drag brings files from outside. The browser also describes a picture that is moved within the text as a
   * file.
   */
  const bringsFiles = (event: DragEvent): boolean => !isOwnDrag && carriesFiles(event)

  /**
   * Counts the elements that the drag is inside of. It has left the composer only when each entry was followed by its
   * leave.
   */
  let dragDepth = 0
  const isDragging = shallowRef(false)
  const followDrag = (event: DragEvent, step: 1 | -1): void => {
    if (!bringsFiles(event)) return
    dragDepth = Math.max(0, dragDepth + step)
    isDragging.value = dragDepth > 0
  }

  /** Replaces the selection by parsed HTML, as one step of undo, and reports the change. */
  const insertContent = (content: HTMLElement): void => {
    const body = editor.value
    if (!body) return
    const caret = captureRangeIn(body)
    addLineAfterBox(content, caret !== null && isOnEmptyLine(caret, body))
    const cutsLink = caret !== null && appendRestOfLink(body, caret, content)
    // Read again, since the selection may now include the rest of a link.
    const place = captureRangeIn(body)
    if (place && isAtLineEnd(body, place)) wrapLooseLines(content, place)
    const fallback = content.innerHTML
    if (caret) writeFontIn(content, caret.startContainer, body)
    removeIdleSpans(content)
    keepFirstNewlines(content)
    if (!document.execCommand('insertHTML', false, content.innerHTML)) insertHtmlAtCaret(body, fallback)
    if (cutsLink) putCaretBeforeRestOfLink(body)
    actions.onBodyInput()
  }

  const isCaretInQuote = (): boolean => {
    const body = editor.value
    const caret = body && captureRangeIn(body)
    return Boolean(caret && isQuotedNode(caret.startContainer, findQuoteBoundary(body), body))
  }

  const parseForeignHtml = (transfer: DataTransfer): HTMLElement => {
    const html = embedLocalPictures(transfer.getData('text/html'), transfer.getData('text/rtf'))
    const content = parseCanonicalHtml(normalizeEditorHtml(html), document)
    const lostPictures = removeLostPictures(content)
    actions.reportAttachmentErrors(
      ...lostPictures.map(filename => i18n.global.t('compose.imageUploadFailed', { filename })),
    )
    removeClipboardComments(content)
    removeAiWriteMarks(content)
    const caret = editor.value && captureRangeIn(editor.value)
    const signature = editor.value && findSignature(editor.value)
    if (signature && !(caret && coversElement(caret, signature))) unmarkSignatures(content)
    inlineStyleSheets(content)
    if (!isCaretInQuote()) dropHeldPictures(content)
    removePageLayout(content)
    replaceEmojiPictures(content)
    replaceHighlights(content)
    const { colorsStripped: colors, backgroundsStripped: backgrounds } = sanitizePastedColors(content)
    if (colors > 0 || backgrounds > 0) track('compose_paste_colors_sanitized', { colors, backgrounds })
    removeLightTextColors(content)
    convertForeignNewlines(content, html, transfer.getData('text/plain'))
    // The editing commands understand only a `br` as the end of a line.
    convertStyledNewlinesToBr(content)
    linkifyContainer(content)
    return content
  }

  /** The browser itself moves what is dragged within the text, except pictures that must not load by that. */
  useEventListener(editor, 'beforeinput', event => {
    const { inputType, dataTransfer } = event
    if (inputType !== 'insertFromDrop' || !dataTransfer || isCaretInQuote()) return
    if (!hasHeldPictures(dataTransfer.getData('text/html'))) return
    event.preventDefault()
    insertContent(parseForeignHtml(dataTransfer))
  })

  /**
   * Inserts dropped HTML. The browser would keep the white letters of a dark page, and lose the lines of a spreadsheet.
   */
  const dropHtml = (event: DragEvent, transfer: DataTransfer): void => {
    const { target, clientX, clientY } = event
    const html = transfer.getData('text/html')
    const body = editor.value
    if (isOwnDrag || !html.trim() || !body || !(target instanceof Node && body.contains(target))) return
    if (isInsideAiWriteAnchor(target)) return
    event.preventDefault()
    if (state.isSending) return
    restoreSelection(body, rangeAtPoint(clientX, clientY))
    insertContent(parseForeignHtml(transfer))
  }

  return {
    insertContent,
    isDragging,
    onComposerDragEnter: (event: DragEvent): void => followDrag(event, 1),
    onComposerDragLeave: (event: DragEvent): void => followDrag(event, -1),

    /** Without this the browser would refuse the drop, or open the file. */
    onComposerDragOver(event: DragEvent): void {
      if (!event.dataTransfer || !bringsFiles(event)) return
      event.preventDefault()
      event.dataTransfer.dropEffect = state.isSending ? 'none' : 'copy'
    },

    onComposerDrop(event: DragEvent): void {
      if (!event.dataTransfer) return
      if (!bringsFiles(event)) {
        dropHtml(event, event.dataTransfer)
        return
      }
      event.preventDefault()
      dragDepth = 0
      isDragging.value = false
      // Files that come during a send would not be in the message.
      if (state.isSending) return
      const { files, hasFolder } = extractDroppedFiles(event.dataTransfer)
      const errors = hasFolder ? [i18n.global.t('compose.folderNotSupported')] : []
      if (files.length > 0) void actions.processFiles(files, errors)
      else if (hasFolder) state.attachmentError = errors.join()
    },

    onBodyPaste(event: ClipboardEvent): void {
      const { clipboardData: paste, target } = event
      const body = editor.value
      if (state.isSending) {
        event.preventDefault()
        return
      }
      if (!paste || !body || (target instanceof Node && isInsideAiWriteAnchor(target))) return
      // Read at once: the browser empties the clipboard's data after the event.
      const files = [...paste.files]
      if (files.length > 0 && !textFlavorShouldWin(paste)) {
        event.preventDefault()
        void actions.processFiles(files)
        return
      }
      const [text, html] = [paste.getData('text/plain'), paste.getData('text/html')]
      const selection = captureRangeIn(body)
      const url = singlePasteUrl(text)
      if (url && selection && !selection.collapsed) {
        event.preventDefault()
        const { range } = rangeForLinkEdit(selection)
        // Words keep their text and become a link. The text of an old address would go on naming the wrong place.
        const isAddress = singlePasteUrl(range.toString()) !== null
        applyLinkToRange(body, range, url, isAddress ? text : null)
        actions.refreshActiveState()
        actions.onBodyInput()
      } else if (html.trim()) {
        event.preventDefault()
        const content = parseForeignHtml(paste)
        if (selection) keepOuterBlanks(content, text, selection)
        insertContent(content)
      } else if (text) {
        event.preventDefault()
        const content = parseCanonicalHtml(linkifyForPaste(text) ?? plainToHtml(text), document)
        keepIndentation(content)
        if (selection) keepOuterBlanks(content, text, selection)
        if (selection && isAtLineEnd(body, selection)) endWithEmptyLine(content)
        insertContent(content)
      }
    },
  }
}

/** Call it before the first wait: the browser empties the transfer after the event. */
const extractDroppedFiles = ({
  items,
  files,
}: DataTransfer): Readonly<{ files: readonly File[]; hasFolder: boolean }> => {
  if (items.length === 0) return { files: [...files], hasFolder: false }
  const dropped = [...items].filter(({ kind }) => kind === 'file')
  const isFolder = (item: DataTransferItem) => item.webkitGetAsEntry()?.isDirectory ?? false
  return {
    files: dropped.filter(item => !isFolder(item)).flatMap(item => item.getAsFile() ?? []),
    hasFolder: dropped.some(isFolder),
  }
}

/**
 * Whether the selection holds all text of the element. When everything is selected, the selection ends in the last
 * word, and not behind its element.
 */
const coversElement = (selection: Range, element: Element): boolean => {
  const last = listTextNodes(element).findLast(({ data }) => data.trim() !== '')
  return (
    selection.comparePoint(element, 0) === 0 &&
    (!last || selection.comparePoint(last, last.data.trimEnd().length) === 0)
  )
}

/** Keeps the blanks of code and columns in plain text, since HTML shows only one of several. */
const keepIndentation = (content: HTMLElement): void => {
  for (const text of listTextNodes(content))
    text.data = text.data.replaceAll('\t', '    ').replace(/ (?= )/g, '\u00a0')
}

/** Doubles a newline at the start of a `pre`, because the browser drops the first one. */
const keepFirstNewlines = (content: HTMLElement): void => {
  for (const element of selectAll(content, 'pre, listing')) {
    const { firstChild } = element
    if (firstChild instanceof Text && firstChild.data.startsWith('\n') && showsNewlines(element))
      firstChild.data = `\n${firstChild.data}`
  }
}

const KEEPS_NEWLINES = ['', 'preserve', 'preserve-breaks', 'break-spaces']

const showsNewlines = (element: Element): boolean => {
  const style = getInlineStyle(element)
  // The browser derives this property from `white-space` too.
  return (
    !style.getPropertyValue('all') && KEEPS_NEWLINES.includes(style.getPropertyValue('white-space-collapse'))
  )
}
