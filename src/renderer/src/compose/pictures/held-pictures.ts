// A picture from the web tells its sender that the message is being read. What the reader therefore holds back, a quote in
// the editor does not load either. Its address waits in a mark, and goes back into every body that leaves the editor.

import { isUploadedFileUrl } from '#renderer/core/uploaded-files.ts'
import { findQuoteBoundary, isQuotedNode } from '../quote-boundary.ts'
import { ORIGINAL_SOURCE_ATTRIBUTE, ORIGINAL_SOURCE_SET_ATTRIBUTE } from './image-marks.ts'

const REMOTE_SOURCE = /^\s*(?:https?:)?\/\//i

/** For parsed HTML that is in no window yet. */
export const holdQuotedPictures = (content: HTMLElement): void => {
  const boundary = findQuoteBoundary(content)
  for (const image of content.querySelectorAll('img, source')) {
    if (!isQuotedNode(image, boundary, content)) continue
    const source = image.getAttribute('src')
    if (source && REMOTE_SOURCE.test(source) && !isUploadedFileUrl(source))
      moveAttribute(image, 'src', ORIGINAL_SOURCE_ATTRIBUTE)
    moveAttribute(image, 'srcset', ORIGINAL_SOURCE_SET_ATTRIBUTE)
  }
}

export const isHeldPicture = (image: Element): boolean =>
  !image.hasAttribute('src') && REMOTE_SOURCE.test(image.getAttribute(ORIGINAL_SOURCE_ATTRIBUTE) ?? '')

export const releaseQuotedPictures = (content: ParentNode): void => {
  for (const image of content.querySelectorAll(`[${ORIGINAL_SOURCE_ATTRIBUTE}]`))
    if (isHeldPicture(image)) moveAttribute(image, ORIGINAL_SOURCE_ATTRIBUTE, 'src')
  for (const image of content.querySelectorAll(`[${ORIGINAL_SOURCE_SET_ATTRIBUTE}]`))
    moveAttribute(image, ORIGINAL_SOURCE_SET_ATTRIBUTE, 'srcset')
}

const moveAttribute = (element: Element, from: string, to: string): void => {
  const value = element.getAttribute(from)
  if (value === null) return
  element.setAttribute(to, value)
  element.removeAttribute(from)
}
