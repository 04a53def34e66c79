// Decides what a paste is. A copied piece of a web page or document often comes with a picture of itself: then the text
// is pasted. A copied picture comes with HTML too, but that shows no text.

import { listNodes, parseInertBody, removeElement, selectAll } from './html/dom-access.ts'

/** Whether HTML shows any text. No-break spaces don't count. */
export const htmlHasVisibleText = (html: string): boolean => {
  if (html.trim() === '') return false
  const body = parseInertBody(html)
  for (const element of selectAll(body, 'style, script')) removeElement(element)
  return listNodes(body, NodeFilter.SHOW_TEXT).some(text => text.nodeValue?.trim())
}

/** Whether the files of a paste are only pictures of its text. */
export const textFlavorShouldWin = (paste: DataTransfer): boolean =>
  paste.files.length > 0 &&
  [...paste.files].every(isPicture) &&
  htmlHasVisibleText(paste.getData('text/html'))

export const countPastedImages = (paste: DataTransfer): number => {
  const pictures = textFlavorShouldWin(paste) ? 0 : [...paste.files].filter(isPicture).length
  return pictures || selectAll(parseInertBody(paste.getData('text/html')), 'img').length
}

const isPicture = ({ type }: File): boolean => /^image\//i.test(type)
