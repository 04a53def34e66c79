// What the reader holds back, a quote in the editor does not load either, nor does a draft what the agent has put into it.
// Until the body leaves the editor, each such address stands behind one that loads nothing.

import { listAttributes, listElements, removeElement, setAttribute } from '#renderer/core/html/dom-access.ts'
import { HELD_ADDRESS, replaceWebAddresses } from '#renderer/core/html/web-addresses.ts'
import { findQuoteBoundary, isQuotedNode } from '../body/quote-boundary.ts'

const HOLD = 'about:invalid#held-'
/** One that the agent has written stays held wherever the user moves it. */
const HOLD_BY_AGENT = 'about:invalid#drawn-'
/** In a style it ends with its quotes or bracket. */
const HELD = new RegExp(`^${HOLD}.*|${HOLD}[^"')]*`, 'gs')

export const holdAgentAddress = (address: string): string => HOLD_BY_AGENT + address

/** For parsed HTML that is in no window yet. */
export const holdQuotedPictures = (content: HTMLElement): void => {
  const boundary = findQuoteBoundary(content)
  const isQuoted = (element: Element): boolean => isQuotedNode(element, boundary, content)
  // The user writes no style sheets, so all of them are held.
  replaceWebAddresses(content, address => HOLD + address, isQuoted)
}

export const releasePictures = (html: string): string =>
  html.replaceAll(HOLD, '').replaceAll(HOLD_BY_AGENT, '')

export const holdsPictures = (html: string): boolean => html.includes(HOLD)

/** For what leaves a quote: in the user's own text it would load once the draft is opened again. */
export const dropHeldPictures = (content: HTMLElement): void => {
  const boundary = findQuoteBoundary(content)
  for (const element of listElements(content))
    for (const { name, value } of listAttributes(element)) {
      if (!value.includes(HOLD) || isQuotedNode(element, boundary, content)) continue
      setAttribute(element, name, value.replace(HELD, HELD_ADDRESS))
      if (name === 'src') removeElement(element)
    }
}
