// What a message loads from the web tells its sender that it is being read: pictures, fonts and videos. What the reader
// therefore holds back, a quote in the editor does not load either. Until the body leaves the editor, each such address
// stands behind one that loads nothing.

import { getAttribute, getLocalName, selectAll, setAttribute } from '#renderer/core/html/dom-access.ts'
import { isUploadedFileUrl } from '#renderer/core/uploaded-files.ts'
import { findQuoteBoundary, isQuotedNode } from '../quote-boundary.ts'

const HOLD = 'about:invalid#held-'
const OWN_HOST = 'ui.invalid'
/** Attributes of drawings that can name a paint or a shape of another document. */
const SVG_PAINTS = [
  'clip-path',
  'cursor',
  'fill',
  'filter',
  'marker-end',
  'marker-mid',
  'marker-start',
  'mask',
  'stroke',
]
const LOADING_ELEMENTS = [
  '[src], [srcset], [poster], [background], image, feImage, [attributeName]',
  ...['style', ...SVG_PAINTS].map(name => `[${name}*="("]`),
].join()
const SVG_PICTURES = ['image', 'feImage']

/** For parsed HTML that is in no window yet. */
export const holdQuotedPictures = (content: HTMLElement): void => {
  const boundary = findQuoteBoundary(content)
  for (const element of selectAll(content, LOADING_ELEMENTS)) {
    if (!isQuotedNode(element, boundary, content)) continue
    const change = (name: string, hold: (value: string) => string): void => {
      const value = getAttribute(element, name)
      if (value && !isUploadedFileUrl(value)) setAttribute(element, name, hold(value))
    }
    for (const name of ['src', 'poster', 'background']) change(name, holdAddress)
    // Elsewhere this is the address of a link.
    if (SVG_PICTURES.includes(getLocalName(element)))
      for (const name of ['href', 'xlink:href']) change(name, holdAddress)
    change('srcset', holdInList)
    for (const name of ['style', ...SVG_PAINTS]) change(name, holdInCss)
    // An animation would bring another address.
    change('attributeName', name => HOLD + name)
  }
  // The user writes none.
  for (const sheet of selectAll(content, 'style')) sheet.textContent = holdInCss(sheet.textContent)
}

export const releaseQuotedPictures = (html: string): string => html.replaceAll(HOLD, '')

/** The browser has more ways to the web than `https://`: `http:host`, `\\host`, a tab in the middle. */
const leadsToWeb = (address: string): boolean => {
  const url = URL.parse(address, `https://${OWN_HOST}`)
  return !url || (/^https?:$/.test(url.protocol) && url.host !== OWN_HOST)
}

const holdAddress = (address: string): string => (leadsToWeb(address) ? HOLD + address : address)

const holdInList = (srcset: string): string => srcset.replace(/[^\s,]+/g, holdAddress)

/** Each address stands behind a quote or a bracket, whatever the name of the function and however that is spelled. */
const holdInCss = (css: string): string =>
  css.replace(/(["'(])([^"'()]+)/g, (found, opening: string, text: string) =>
    leadsToWeb(withoutEscapes(text)) ? opening + HOLD + text : found,
  )

const withoutEscapes = (css: string): string =>
  css.replace(/\\(?:([\da-f]{1,6})\s?|(.))/gis, (_, code?: string, character = '') =>
    code ? String.fromCodePoint(Math.min(Number.parseInt(code, 16), 0x10ffff)) : character,
  )
