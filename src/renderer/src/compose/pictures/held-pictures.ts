// Holds back pictures in the editor: those of a quote that the reader holds back, and those that the agent has put into
// a draft. Until the body leaves the editor, an address that loads nothing stands in front of the real one.

import { listAttributes, listElements, removeElement, setAttribute } from '#renderer/core/html/dom-access.ts'
import { HELD_ADDRESS, replaceWebAddresses } from '#renderer/core/html/web-addresses.ts'
import { findQuoteBoundary, isQuotedNode } from '../body/quote-boundary.ts'

const HOLD = 'about:invalid#held-'
/** Stands before an address that the agent has written, which stays held back wherever the user moves it. */
const HOLD_BY_AGENT = 'about:invalid#drawn-'
/** An address that is held back. In a style it ends with its quotes or bracket. */
const HELD = new RegExp(`^${HOLD}.*|${HOLD}[^"')]*`, 'gs')

export const holdAgentAddress = (address: string): string => HOLD_BY_AGENT + address

/** Holds back the pictures of the quote in parsed HTML that is in no window yet. */
export const holdQuotedPictures = (content: HTMLElement): void => {
  const boundary = findQuoteBoundary(content)
  const isQuoted = (element: Element): boolean => isQuotedNode(element, boundary, content)
  // Style sheets are held back everywhere, since the user writes none.
  replaceWebAddresses(content, address => HOLD + address, isQuoted)
}

export const releasePictures = (html: string): string =>
  html.replaceAll(HOLD, '').replaceAll(HOLD_BY_AGENT, '')

export const hasHeldPictures = (html: string): boolean => html.includes(HOLD)

/**
 * Removes such pictures from what is taken out of a quote. In the user's own text they would load once the draft is
 * opened again.
 */
export const dropHeldPictures = (content: HTMLElement): void => {
  const boundary = findQuoteBoundary(content)
  for (const element of listElements(content))
    for (const { name, value } of listAttributes(element)) {
      if (!value.includes(HOLD) || isQuotedNode(element, boundary, content)) continue
      setAttribute(element, name, value.replace(HELD, HELD_ADDRESS))
      if (name === 'src') removeElement(element)
    }
}
