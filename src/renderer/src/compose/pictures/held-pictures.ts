// What a message loads from the web tells its sender that it is being read: pictures, fonts and videos. What the reader
// therefore holds back, a quote in the editor does not load either. Until the body leaves the editor, each such address
// stands behind one that loads nothing.

import { getAttribute, getLocalName, selectAll, setAttribute } from '#renderer/core/html/dom-access.ts'
import { isUploadedFileUrl } from '#renderer/core/uploaded-files.ts'
import { findQuoteBoundary, isQuotedNode } from '../quote-boundary.ts'

const HOLD = 'about:invalid#held-'
/** Where an attribute or a style sheet has something loaded. */
const REMOTE_ADDRESS = /(?<=^|[\s,]|url\(\s*["']?)(?:https?:)?\/\//gi
const LOADING_ELEMENTS = '[src], [srcset], [poster], [background], [style*="url(" i], image'
const LOADING_ATTRIBUTES = ['src', 'srcset', 'poster', 'background', 'style']

/** For parsed HTML that is in no window yet. */
export const holdQuotedPictures = (content: HTMLElement): void => {
  const boundary = findQuoteBoundary(content)
  for (const element of selectAll(content, LOADING_ELEMENTS)) {
    if (!isQuotedNode(element, boundary, content)) continue
    // Elsewhere this is the address of a link.
    const pictureAttributes = getLocalName(element) === 'image' ? ['href', 'xlink:href'] : []
    for (const name of [...LOADING_ATTRIBUTES, ...pictureAttributes]) {
      const value = getAttribute(element, name)
      if (value && !isUploadedFileUrl(value)) setAttribute(element, name, hold(value))
    }
  }
  // The user writes none.
  for (const sheet of selectAll(content, 'style')) sheet.textContent = hold(sheet.textContent)
}

export const releaseQuotedPictures = (html: string): string => html.replaceAll(HOLD, '')

const hold = (text: string): string => text.replace(REMOTE_ADDRESS, `${HOLD}$&`)
