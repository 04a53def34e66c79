// The listeners that the page puts into the reading frame, which runs no script of its own.
//
// A mail can shadow the members of its document and of its forms: `<img name="addEventListener">` replaces that
// method. So every member of a node is reached through the prototypes of this window.

import { linkifyReaderContainer } from '#renderer/core/html/link-detection.ts'
import {
  decodePercent,
  parseAttachmentChipUrl,
  parseInlineAttachmentUrl,
} from '#shared/mail/attachment-url.ts'
import { BODY_ROOT_ID } from './frame-document.ts'
import { QUOTED_ATTACHMENT_LINK_PREFIX } from './quoted-attachment-links.ts'

export type ClickedImage = Readonly<{ messageId: string; attachmentId: string }>

export type FrameHandlers = Readonly<{
  onLinkClick(href: string): void
  onThreadFileClick(href: string): void
  onAttachmentDownload(attachmentId: string): void
  onImageClick(image: ClickedImage): void
}>

/** An SVG link can get its target from an animation, without any attribute. */
const LINK_SELECTOR = ':any-link, svg a'

const documentsWithListeners = new WeakSet<Document>()

export const findBodyRoot = (frameDocument: Document): HTMLElement | null =>
  Document.prototype.getElementById.call(frameDocument, BODY_ROOT_ID)

export const isBeingParsed = (frameDocument: Document): boolean =>
  Reflect.get(Document.prototype, 'readyState', frameDocument) === 'loading'

/** Its bare addresses are links by then, if the listeners are in place. */
export const waitUntilParsed = (frameDocument: Document): Promise<void> =>
  new Promise(resolve => {
    if (isBeingParsed(frameDocument)) capture(frameDocument, 'DOMContentLoaded', () => resolve())
    else resolve()
  })

/** Once for each document, however often it is called. */
export const ensureInteractiveListeners = (frameDocument: Document, handlers: FrameHandlers): void => {
  if (documentsWithListeners.has(frameDocument)) return
  documentsWithListeners.add(frameDocument)
  installLinkCapture(frameDocument, handlers)
  installKeyForwarding(frameDocument)
  installBareUrlLinkify(frameDocument)
}

const installLinkCapture = (frameDocument: Document, handlers: FrameHandlers): void => {
  capture(frameDocument, 'click', event => {
    const link = findClosest(event, LINK_SELECTOR)
    if (!link) return reportImageClick(event, handlers)
    // Left to itself the frame would resolve the link against the application's page and load that.
    event.preventDefault()
    const href = (link.getAttribute('href') ?? link.getAttribute('xlink:href') ?? '').trim()
    if (href.startsWith('#')) scrollToFragment(frameDocument, href.slice(1))
    else if (reportLinkClick(href, handlers)) event.stopPropagation()
  })
  // The middle button follows a link too.
  capture(frameDocument, 'auxclick', event => {
    if (findClosest(event, LINK_SELECTOR)) event.preventDefault()
  })
}

const reportImageClick = (event: Event, handlers: FrameHandlers): void => {
  const source = findClosest(event, 'img[data-vdv-zoomable]')?.getAttribute('src')
  const part = parseInlineAttachmentUrl(source ?? '')
  if (!part) return
  event.preventDefault()
  event.stopPropagation()
  handlers.onImageClick({ messageId: part.messageId, attachmentId: part.attachmentId })
}

/** Answers whether the link is one that the host takes care of. */
const reportLinkClick = (href: string, handlers: FrameHandlers): boolean => {
  const attachmentId = parseAttachmentChipUrl(href)
  if (attachmentId) handlers.onAttachmentDownload(attachmentId)
  else if (href.startsWith(QUOTED_ATTACHMENT_LINK_PREFIX)) handlers.onThreadFileClick(href)
  else if (/^(?:https?:\/\/|mailto:)/i.test(href)) handlers.onLinkClick(href)
  else return false
  return true
}

const scrollToFragment = (frameDocument: Document, fragment: string): void => {
  const { getElementById, getElementsByName } = Document.prototype
  const target = [fragment, decodePercent(fragment) ?? fragment]
    .map(name => getElementById.call(frameDocument, name) ?? getElementsByName.call(frameDocument, name)[0])
    .find(Boolean)
  if (target) Element.prototype.scrollIntoView.call(target)
}

/** Shortcuts work while the message has the focus. */
const installKeyForwarding = (frameDocument: Document): void => {
  for (const type of ['keydown', 'keyup'])
    capture(frameDocument, type, event => {
      if (Element.prototype.matches.call(event.target, 'input, textarea, :read-write')) return
      const press = event as KeyboardEvent
      const { key, code, metaKey, ctrlKey, shiftKey, altKey } = press
      const forwarded = new KeyboardEvent(type, {
        key,
        code,
        metaKey,
        ctrlKey,
        shiftKey,
        altKey,
        modifierAltGraph: press.getModifierState('AltGraph'),
        bubbles: true,
        cancelable: true,
        composed: true,
      })
      if (window.dispatchEvent(forwarded)) return
      event.preventDefault()
      event.stopPropagation()
    })
}

const installBareUrlLinkify = (frameDocument: Document): void => {
  const linkify = (): void => {
    const root = findBodyRoot(frameDocument)
    if (root) linkifyReaderContainer(root, { skipPre: false })
  }
  if (isBeingParsed(frameDocument)) capture(frameDocument, 'DOMContentLoaded', linkify)
  else linkify()
}

/** The listener ends with the document. */
const capture = (frameDocument: Document, type: string, listener: (event: Event) => void): void =>
  EventTarget.prototype.addEventListener.call(frameDocument, type, listener, { capture: true })

const findClosest = (event: Event, selector: string): Element | null =>
  Element.prototype.closest.call(event.target, selector)
