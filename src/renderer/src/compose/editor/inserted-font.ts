import { getInlineStyle, getLocalName, parseInertBody } from '#renderer/core/html/dom-access.ts'
import { elementAt } from './element-at.ts'

const FONT = ['font-family', 'font-size', 'color']
/** Properties that make a word stand out. */
export const EMPHASIS = ['font-weight', 'font-style']
/** What an inserted text takes over when it becomes a part of the sentence around it. */
export const FONT_AND_EMPHASIS = [...FONT, ...EMPHASIS]

/**
 * Writes the font of a place into HTML that an editing command inserts there. The browser takes text without a font for
 * text in the editor's own, and would write that into a text of another font, such as a reopened draft. Where both
 * fonts are equal, nothing is written.
 */
export const writeFontAt = (
  place: Node,
  editor: HTMLElement,
  html: string,
  properties: readonly string[] = FONT,
): string => {
  const body = parseInertBody(html)
  writeFontIn(body, place, editor, properties)
  return body.innerHTML
}

/** Writes the font of a place into nodes that are parsed already. A font of their own stays. */
export const writeFontIn = (
  inserted: Element,
  place: Node,
  editor: HTMLElement,
  properties: readonly string[] = FONT,
): void => {
  const element = elementAt(place)
  // Text behind a link is no part of it, so the font around the link counts.
  const around = element?.closest('a')?.parentElement ?? element
  if (!around || !editor.contains(around)) return
  const [wanted, own] = [getComputedStyle(around), getComputedStyle(editor)]
  const named = properties.filter(name => wanted.getPropertyValue(name) !== own.getPropertyValue(name))
  if (named.length === 0) return

  for (const node of [...inserted.childNodes]) {
    const element = node instanceof Text ? wrapText(node) : node
    if (!(element instanceof Element)) continue
    const style = getInlineStyle(element)
    const missing = named.filter(
      name => !hasOwn(name, getLocalName(element)) && !style.getPropertyValue(name),
    )
    for (const name of missing) style.setProperty(name, wanted.getPropertyValue(name))
  }
}

const wrapText = (text: Text): Element => {
  const span = text.ownerDocument.createElement('span')
  text.replaceWith(span)
  span.append(text)
  return span
}

const hasOwn = (name: string, tag: string): boolean =>
  (name === 'color' && tag === 'a') || (name === 'font-size' && /^h\d$/.test(tag))
