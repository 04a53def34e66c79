// Replaces the addresses of what HTML loads from the web: pictures, fonts and videos tell the sender that the mail is
// being read.

import { isUploadedFileUrl } from '../uploaded-files.ts'
import { WRITTEN_STYLE_ATTR } from './dark-mode.ts'
import { getAttribute, getLocalName, selectAll, setAttribute } from './dom-access.ts'

/** Takes the place of an address that must not load. */
export const HELD_ADDRESS = 'about:invalid'

type Change = (value: string) => string
/**
 * Returns the new address. `plain` is the whole old one without the escapes of a style, but may end at the first quote
 * in it; `written` does not.
 */
type Replace = (address: string, plain: string, written: string) => string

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
const STYLES = ['style', WRITTEN_STYLE_ATTR, ...SVG_PAINTS]
/** Elements that load something. Frames are left to the reader's policy, and the editor takes them out. */
const LOADING_ELEMENTS = [
  '[src]:not(iframe), [srcset], [poster], [background], image, feImage, [attributeName]',
  ...STYLES.map(name => `[${name}*="("]`),
].join()
/** The attributes in which an animation has its values. */
const ANIMATED = ['from', 'to', 'by', 'values']
const SVG_PICTURES = ['image', 'feImage']

/** Replaces what leads to the web in the chosen elements, and in all style sheets below the root. */
export const replaceWebAddresses = (
  root: Element,
  replace: Replace,
  isChosen?: (element: Element) => boolean,
): void => replaceAddresses(root, leadsToWeb, replace, isChosen)

/** Replaces the addresses from which something loads, if `isMeant` holds for the plain address. */
export const replaceAddresses = (
  root: Element,
  isMeant: (plain: string) => boolean,
  replace: Replace,
  isChosen: (element: Element) => boolean = () => true,
): void => {
  const inAddress = (address: string, written = address): string =>
    isMeant(address) && !isUploadedFileUrl(address) ? replace(address, address, written) : address
  const inList: Change = srcset =>
    srcset.replace(/[^\s,]+/g, (address, index: number) => inAddress(address, srcset.slice(index)))
  /**
   * Replaces addresses in CSS. Each stands behind a quote or a bracket, whatever the name of the function and however
   * that is spelled. What follows an equals sign is part of a selector, or of a drawing that the style itself holds.
   */
  const inCss: Change = css =>
    css.replace(
      /(?<!=\\?)(["'(]\s*)([^\s"'()]+)([^"'()]*)/g,
      // The rest is no part of the address where the quote is a closing one.
      (found, opening: string, address: string, rest: string, index: number) => {
        const plain = decodeEscapes(address + rest)
        if (!isMeant(plain)) return found
        const [start, quote] = [index + opening.length, opening.charAt(0)]
        const written = quote === '(' ? address : css.slice(start).split(quote, 1).join('')
        return opening + replace(address, plain, written) + rest
      },
    )

  for (const element of selectAll(root, LOADING_ELEMENTS)) {
    if (!isChosen(element)) continue
    const change = (name: string, replaceIn: Change): void => {
      const value = getAttribute(element, name)
      if (value) setAttribute(element, name, replaceIn(value))
    }
    for (const name of ['src', 'poster', 'background']) change(name, value => inAddress(value))
    // In other elements `href` is the address of a link.
    if (SVG_PICTURES.includes(getLocalName(element)))
      for (const name of ['href', 'xlink:href']) change(name, value => inAddress(value))
    change('srcset', inList)
    for (const name of STYLES) change(name, inCss)
    // An animation would bring another address.
    change('attributeName', name =>
      replace(name, name, ANIMATED.map(part => getAttribute(element, part)).join()),
    )
  }
  for (const sheet of selectAll(root, 'style')) sheet.textContent = inCss(sheet.textContent)
}

/**
 * Whether an address leads to the web. That can also be written as `http:host`, as `\\host`, or with a tab in the
 * middle.
 */
const leadsToWeb = (address: string): boolean => {
  // Most of what stands in styles is no address, and a picture that the HTML holds can be large.
  if (!/[:/\\]/.test(address) || address.startsWith('data:')) return false
  const url = URL.parse(address, `https://${OWN_HOST}`)
  return !url || (/^https?:$/.test(url.protocol) && url.host !== OWN_HOST)
}

const decodeEscapes = (css: string): string =>
  css.replace(/\\(?:([\da-f]{1,6})\s?|(.))/gis, (_, code?: string, character = '') =>
    code ? String.fromCodePoint(Math.min(Number.parseInt(code, 16), 0x10ffff)) : character,
  )
