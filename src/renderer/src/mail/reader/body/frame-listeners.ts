// Adds the page's listeners to the reading frame. `core/html/frame-listeners.ts` says why they read the members of a
// node through the prototypes of this window.

import {
  captureInFrame,
  captureLinks,
  findClosest,
  forwardKeys,
} from '#renderer/core/html/frame-listeners.ts'
import { linkifyReaderContainer } from '#renderer/core/html/link-detection.ts'
import { parseAttachmentChipUrl, parseInlineAttachmentUrl } from '#shared/mail/attachment-url.ts'
import { BODY_ROOT_ID } from './frame-document.ts'
import { QUOTED_ATTACHMENT_LINK_PREFIX } from './quoted-attachment-links.ts'

export type ClickedImage = Readonly<{ messageId: string; attachmentId: string }>

export type FrameHandlers = Readonly<{
  onLinkClick(href: string): void
  onThreadFileClick(href: string): void
  onAttachmentDownload(attachmentId: string): void
  onImageClick(image: ClickedImage): void
}>

const documentsWithListeners = new WeakSet<Document>()

export const findBodyRoot = (frameDocument: Document): HTMLElement | null =>
  Document.prototype.getElementById.call(frameDocument, BODY_ROOT_ID)

/** Adds the listeners once for each document, however often it is called. */
export const ensureInteractiveListeners = (frameDocument: Document, handlers: FrameHandlers): void => {
  if (documentsWithListeners.has(frameDocument)) return
  documentsWithListeners.add(frameDocument)
  captureLinks(frameDocument, href => reportLinkClick(href, handlers))
  captureInFrame(frameDocument, 'click', event => {
    const isOfLink = event.defaultPrevented
    if (!isOfLink) reportImageClick(event, handlers)
  })
  forwardKeys(frameDocument)
  const root = findBodyRoot(frameDocument)
  if (root) linkifyReaderContainer(root, { skipPre: false })
}

const reportImageClick = (event: Event, handlers: FrameHandlers): void => {
  const source = findClosest(event, 'img[data-vdv-zoomable]')?.getAttribute('src')
  const part = parseInlineAttachmentUrl(source ?? '')
  if (!part) return
  event.preventDefault()
  event.stopPropagation()
  handlers.onImageClick({ messageId: part.messageId, attachmentId: part.attachmentId })
}

/** Reports a click on a link. Returns false for a link that the host does not handle. */
const reportLinkClick = (href: string, handlers: FrameHandlers): boolean => {
  const attachmentId = parseAttachmentChipUrl(href)
  if (attachmentId) handlers.onAttachmentDownload(attachmentId)
  else if (href.startsWith(QUOTED_ATTACHMENT_LINK_PREFIX)) handlers.onThreadFileClick(href)
  else if (/^(?:https?:\/\/|mailto:)/i.test(href)) handlers.onLinkClick(href)
  else return false
  return true
}
