// Updates the pictures in HTML that was kept for a while. It knows them as they were then: still uploading, or with an
// address from a composer that has closed since.

import { parseCanonicalTemplate } from '#renderer/core/html/canonical-parse.ts'
import { getAttribute, selectAll } from '#renderer/core/html/dom-access.ts'
import { ADOPTED_ATTRIBUTE, CID_ATTRIBUTE, FILE_URL_ATTRIBUTE, PENDING_ID_ATTRIBUTE } from './image-marks.ts'

const MARKS = ['class', PENDING_ID_ATTRIBUTE, ADOPTED_ATTRIBUTE, CID_ATTRIBUTE, FILE_URL_ATTRIBUTE]

/** Gives each picture the marks that it has in the editor now. Without them it would be left out of the mail. */
export const renewImages = (html: string, editor: Element): string => {
  const template = parseCanonicalTemplate(html, document)
  const images = template.content.querySelectorAll('img')
  if (images.length === 0) return html
  const shown = selectAll(editor, 'img')
  const findShown = (name: string, value: string | null) =>
    value ? shown.find(image => getAttribute(image, name) === value) : undefined
  for (const image of images) {
    const current =
      findShown('src', image.getAttribute('src')) ??
      findShown(CID_ATTRIBUTE, image.getAttribute(CID_ATTRIBUTE))
    for (const name of current ? ['src', ...MARKS] : []) {
      const value = current && getAttribute(current, name)
      if (value) image.setAttribute(name, value)
      else image.removeAttribute(name)
    }
  }
  return template.innerHTML
}

/** The HTML for comparing two bodies: the end of an upload changes no text. */
export const stripImageMarks = (html: string): string => {
  const template = parseCanonicalTemplate(html, document)
  for (const image of template.content.querySelectorAll('img'))
    for (const name of MARKS) image.removeAttribute(name)
  return template.innerHTML
}
