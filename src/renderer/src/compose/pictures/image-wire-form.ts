// Converts the pictures of a body to the form in which they are sent or saved: each cites its inline attachment, and
// has no marks of the editor.

import { parseCanonicalTemplate } from '#renderer/core/html/canonical-parse.ts'
import { removeBrokenBoxes } from './broken-box.ts'
import { releasePictures } from './held-pictures.ts'
import {
  ADOPTED_ATTRIBUTE,
  CID_ATTRIBUTE,
  EDITOR_ONLY_CLASSES,
  FILE_URL_ATTRIBUTE,
  ORIGINAL_SOURCE_ATTRIBUTE,
  PENDING_ID_ATTRIBUTE,
  removeMarks,
  TRANSIENT_ATTRIBUTES,
} from './image-marks.ts'

export const serialiseInlineImagesForWire = (html: string): string => {
  const template = parseCanonicalTemplate(releasePictures(html), document)
  removeBrokenBoxes(template.content)
  template.content.querySelectorAll('img').forEach(wireImgForSend)
  return template.innerHTML
}

export const wireImgForSend = (image: HTMLImageElement): void => {
  if (image.hasAttribute(PENDING_ID_ATTRIBUTE) && !image.hasAttribute(ADOPTED_ATTRIBUTE)) {
    // The source of such a picture is a preview that exists only in this window.
    image.remove()
    return
  }
  const source = findWireSource(image)
  if (source) image.setAttribute('src', source)
  if (source && /^\s*file:/i.test(source)) image.removeAttribute('src')
  // Outlook on Windows reads only the attribute, and would show a photo in its full size.
  const { width, height } = image.style
  if (width.endsWith('px') && image.hasAttribute(CID_ATTRIBUTE)) {
    image.width = Math.round(Number.parseFloat(width))
    // A height that belongs to the full size would stretch the picture.
    if (height.endsWith('px')) image.height = Math.round(Number.parseFloat(height))
    else if (height) image.removeAttribute('height')
  }
  removeMarks(image, [CID_ATTRIBUTE, FILE_URL_ATTRIBUTE, ...TRANSIENT_ATTRIBUTES], EDITOR_ONLY_CLASSES)
}

const findWireSource = (image: HTMLImageElement): string | null => {
  const cid = image.getAttribute(CID_ATTRIBUTE)
  if (cid) return `cid:${cid}`
  return (
    image.getAttribute(FILE_URL_ATTRIBUTE) ||
    image.getAttribute('src') ||
    image.getAttribute(ORIGINAL_SOURCE_ATTRIBUTE)
  )
}
