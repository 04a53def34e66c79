// What the reader holds back, a quote in the editor does not load either. Until the body leaves the editor, each such
// address stands behind one that loads nothing.

import { replaceWebAddresses } from '#renderer/core/html/web-addresses.ts'
import { findQuoteBoundary, isQuotedNode } from '../quote-boundary.ts'

const HOLD = 'about:invalid#held-'

/** For parsed HTML that is in no window yet. */
export const holdQuotedPictures = (content: HTMLElement): void => {
  const boundary = findQuoteBoundary(content)
  const isQuoted = (element: Element): boolean => isQuotedNode(element, boundary, content)
  // The user writes no style sheets, so all of them are held.
  replaceWebAddresses(content, address => HOLD + address, isQuoted)
}

export const releaseQuotedPictures = (html: string): string => html.replaceAll(HOLD, '')
