// Adds the window's listeners to a frame with foreign HTML, which runs no script of its own. The HTML can shadow the
// members of its document and of its forms: `<img name="addEventListener">` replaces that method. So every member of a
// node is reached through the prototypes of this window.

import { decodePercent } from '#shared/mail/attachment-url.ts'
import { getLinkAddress } from './dom-access.ts'

/** Finds links. An SVG link can get its target from an animation, without any attribute. */
const LINK_SELECTOR = ':any-link, svg a'

/**
 * Returns whether it has handled the link. A link that is not handled does nothing, unless it leads to a place in the
 * text.
 */
type OpenLink = (href: string) => boolean

/**
 * Hands clicked links to `open`. Left to itself, the frame would resolve a link against the application's page and load
 * that.
 */
export const captureLinks = (frameDocument: Document, open: OpenLink): void => {
  const follow = (event: Event): void => {
    const link = findClosest(event, LINK_SELECTOR)
    if (!link) return
    event.preventDefault()
    const { button, detail: clicks } = event as MouseEvent
    // The right button opens a menu, and those at the side go back and forward. A double click opens the page once:
    // the link of a login works only the first time.
    if (button > 1 || clicks > 1) return
    const href = getLinkAddress(link)
    if (href.startsWith('#')) scrollToFragment(frameDocument, href.slice(1))
    else if (open(href)) event.stopPropagation()
  }
  // The middle button follows a link too.
  for (const type of ['click', 'auxclick']) captureInFrame(frameDocument, type, follow)
}

const scrollToFragment = (frameDocument: Document, fragment: string): void => {
  const { getElementById, getElementsByName } = Document.prototype
  const target = [fragment, decodePercent(fragment) ?? fragment]
    .map(name => getElementById.call(frameDocument, name) ?? getElementsByName.call(frameDocument, name)[0])
    .find(Boolean)
  if (target) Element.prototype.scrollIntoView.call(target)
}

/** Forwards keys to the window, so that shortcuts work while the frame has the focus. */
export const forwardKeys = (frameDocument: Document): void => {
  for (const type of ['keydown', 'keyup'])
    captureInFrame(frameDocument, type, event => {
      if (Element.prototype.matches.call(event.target, 'input, textarea, :read-write')) return
      const press = event as KeyboardEvent
      const { key, code, metaKey, ctrlKey, shiftKey, altKey, repeat } = press
      const forwarded = new KeyboardEvent(type, {
        key,
        code,
        metaKey,
        ctrlKey,
        shiftKey,
        altKey,
        repeat,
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

/** Adds a listener that ends with the document. */
export const captureInFrame = (
  frameDocument: Document,
  type: string,
  listener: (event: Event) => void,
): void => EventTarget.prototype.addEventListener.call(frameDocument, type, listener, { capture: true })

export const findClosest = (event: Event, selector: string): Element | null =>
  Element.prototype.closest.call(event.target, selector)
