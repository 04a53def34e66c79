// Makes an answer safe. It is written from mail that can come from anybody, and so can hold anything. The result runs
// nothing, restyles and covers nothing around it, and loads no picture that the message does not show already.

import DOMPurify, { type Config } from 'dompurify'
import { parseCanonicalInert } from '#renderer/core/html/canonical-parse.ts'
import { getAttribute, getInlineStyle, selectAll } from '#renderer/core/html/dom-access.ts'
import { normalizeEditorHtml } from '#renderer/core/html/editor-html.ts'
import { AI_WRITE_REPLACED_SELECTOR } from '../marks.ts'

const RULES: Config = {
  USE_PROFILES: { html: true },
  FORBID_TAGS: [
    ...['style', 'form', 'fieldset', 'input', 'button', 'select', 'option', 'textarea', 'label', 'dialog'],
    ...['audio', 'video', 'picture', 'source', 'track', 'template', 'slot'],
  ],
  // Attributes by which the composer knows its signature, its quote and the state of its pictures.
  FORBID_ATTR: ['id', 'name', 'class', 'srcset', 'background'],
  ALLOW_DATA_ATTR: false,
  // Only pictures have a source, and `keepOwnPictures` judges them.
  ADD_URI_SAFE_ATTR: ['src'],
}

const TEXT_PROPERTY =
  /^(?:color|background-color|direction|vertical-align|line-height|letter-spacing|list-style-type|width|(?:font|text|margin|padding|white-space|border(?!-image))(?:-.+)?)$/

export const scrubAnswer = (html: string, editor: HTMLElement): string => {
  const answer = parseCanonicalInert(normalizeEditorHtml(DOMPurify.sanitize(html, RULES)))
  keepOwnPictures(answer, editor)
  keepOwnStyles(answer, editor)
  return answer.innerHTML
}

const keepOwnStyles = (answer: HTMLElement, editor: HTMLElement): void => {
  const styled = selectAll(answer, '[style]')
  if (styled.length === 0) return
  const own = new Set(selectAll(editor, '[style]').map(element => getAttribute(element, 'style')))
  for (const element of styled) {
    if (!own.has(getAttribute(element, 'style'))) keepTextStyle(getInlineStyle(element))
  }
}

/** Keeps the pictures that the message had before, with their marks. An answer cannot bring others. */
const keepOwnPictures = (answer: HTMLElement, editor: HTMLElement): void => {
  const images = answer.querySelectorAll('img')
  if (images.length === 0) return
  const own = new Map(selectAll(editor, 'img[src]').map(image => [getAttribute(image, 'src'), image]))
  // The assistant was sent these pictures without their source.
  const embedded = selectAll(editor, `${AI_WRITE_REPLACED_SELECTOR} img[src^="data:" i]`)
  const takeEmbedded = (description: string): Element | undefined => {
    const index = embedded.findIndex(image => (getAttribute(image, 'alt') ?? '') === description)
    return embedded.splice(Math.max(0, index), 1)[0]
  }
  for (const image of images) {
    const source = image.getAttribute('src')
    const known = source ? own.get(source) : takeEmbedded(image.alt)
    image.replaceWith(known ? answer.ownerDocument.importNode(known) : image.alt)
  }
}

const keepTextStyle = (style: CSSStyleDeclaration): void => {
  for (const property of [...style]) {
    // A property without a value waits for a variable, which can hold anything.
    if (!TEXT_PROPERTY.test(property) || !style.getPropertyValue(property)) style.removeProperty(property)
  }
}
