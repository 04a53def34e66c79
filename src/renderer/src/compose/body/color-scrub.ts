// Removes the black text and white paper that copied HTML spells out. They would be unreadable in the dark theme, here
// and at the recipient's. Colours that somebody chose stay.

import { parseCanonicalInert } from '#renderer/core/html/canonical-parse.ts'
import {
  getAttribute,
  getInlineStyle,
  getLocalName,
  getParentElement,
  listAncestors,
  listElements,
  removeAttribute,
} from '#renderer/core/html/dom-access.ts'
import { DARK_EMAIL_THEME, isChromatic, isNearWhite } from '#renderer/core/html/email-colors.ts'
import { parseColorWithAlpha } from './css-colors.ts'

/** The numbers of changed elements. */
export type ColorScrubCounts = { colorsStripped: number; backgroundsStripped: number }

const TEXT_COLOR_PROPERTIES = ['color', '-webkit-text-fill-color', 'caret-color', 'text-decoration-color']

const SYSTEM_TEXT_COLOR = /^(?:windowtext|canvastext)$/i
const SYSTEM_BACKGROUND = /^(?:window|canvas|initial)$/i
const LIGHTEST_DEFAULT_TEXT_COLOR = 0x44
const FAINTEST_PAINT_ALPHA = 0.1

/** Colours of text that was copied in our own dark theme: the colour of mail, or `--color-text-primary`. */
const DARK_THEME_TEXT_COLORS = [DARK_EMAIL_THEME.text, '#ededef']

/** What remains of the `background` shorthand once its colour is gone. */
const INITIAL_BACKGROUND = {
  'background-image': 'none',
  'background-position-x': '0%',
  'background-position-y': '0%',
  'background-size': 'auto',
  'background-repeat': 'repeat',
  'background-attachment': 'scroll',
  'background-origin': 'padding-box',
  'background-clip': 'border-box',
}

/**
 * Removes such colours from pasted content. Everything on a painted background stays: its text was coloured to be read
 * there.
 */
export const sanitizePastedColors = (container: Node): ColorScrubCounts => {
  const counts = { colorsStripped: 0, backgroundsStripped: 0 }
  const onPaint = new Set<Element | null>()
  for (const element of listElements(container)) {
    if (onPaint.has(getParentElement(element)) || sanitizeElement(element, counts)) onPaint.add(element)
  }
  return counts
}

/** The colours of the dark theme as the browser writes them. */
const DARK_THEME_TEXT_COLOR = /\brgb\((?:237, 237, 239|195, 194, 200)\)/

/**
 * Removes the light text colour of the dark theme, which nobody could read on white paper. The browser writes it out
 * where two lines of different looks become one.
 */
export const removeDarkThemeTextColors = (html: string): string => {
  if (!DARK_THEME_TEXT_COLOR.test(html)) return html
  const root = parseCanonicalInert(html)
  const onPaint = new Set<Element | null>()
  for (const element of listElements(root)) {
    if (onPaint.has(getParentElement(element)) || hasPaintedBackground(element)) onPaint.add(element)
    else if (isDarkThemeTextColor(readStyle(element, 'color'))) {
      const isInColor = listAncestors(element, root).some(around => readStyle(around, 'color'))
      if (isInColor) getInlineStyle(element).setProperty('color', 'black')
      else removeStyle(element, 'color')
      removeEmptyStyle(element)
    }
  }
  return root.innerHTML
}

/** Cleans one element. Returns whether it keeps a painted background, and with it its colours. */
export const sanitizeElement = (element: Element, counts: ColorScrubCounts): boolean => {
  const isPainted = hasPaintedBackground(element)
  if (!isPainted && stripBackground(element)) counts.backgroundsStripped++
  if (!isPainted && stripTextColor(element)) counts.colorsStripped++
  removeEmptyStyle(element)
  return isPainted
}

const removeEmptyStyle = (element: Element): void => {
  if (getAttribute(element, 'style')?.trim() === '') removeAttribute(element, 'style')
}

const hasPaintedBackground = (element: Element): boolean => {
  if (/url\(|gradient/i.test(readStyle(element, 'background-image'))) return true
  if (getAttribute(element, 'background')?.trim()) return true
  return [readStyle(element, 'background-color'), readColorAttribute(element, 'bgcolor')].some(
    color => parseColorWithAlpha(color) !== null && !isPlainBackground(color, element),
  )
}

const stripBackground = (element: Element): boolean => {
  const isInStyle = isPlainBackground(readStyle(element, 'background-color'), element)
  const isInAttribute = isPlainBackground(readColorAttribute(element, 'bgcolor'), element)
  if (!isInStyle && !isInAttribute) return false
  if (isInStyle) removeStyle(element, 'background-color')
  if (isInAttribute) removeAttribute(element, 'bgcolor')
  for (const [property, initial] of Object.entries(INITIAL_BACKGROUND)) {
    if (['initial', initial].includes(readStyle(element, property))) removeStyle(element, property)
  }
  return true
}

const stripTextColor = (element: Element): boolean => {
  const properties = TEXT_COLOR_PROPERTIES.filter(property =>
    isDefaultTextColor(readStyle(element, property)),
  )
  for (const property of properties) removeStyle(element, property)
  const isInAttribute =
    getLocalName(element) === 'font' && isDefaultTextColor(readColorAttribute(element, 'color'))
  if (isInAttribute) removeAttribute(element, 'color')
  return isInAttribute || properties.length > 0
}

const isPlainBackground = (value: string, element: Element): boolean => {
  const color = parseColorWithAlpha(value)
  if (!color) return SYSTEM_BACKGROUND.test(value)
  if (color.a < FAINTEST_PAINT_ALPHA || isNearWhite(color)) return true
  // Under other text this grey is a design. White letters are unreadable without it, so both go together.
  return isSameColor(value, DARK_EMAIL_THEME.surface) && isDarkThemeTextColor(readStyle(element, 'color'))
}

const isDefaultTextColor = (value: string): boolean => {
  const color = parseColorWithAlpha(value)
  if (!color) return SYSTEM_TEXT_COLOR.test(value)
  const isNearBlack =
    !isChromatic(color) && Math.max(color.r, color.g, color.b) <= LIGHTEST_DEFAULT_TEXT_COLOR
  // Faded black is a grey that somebody chose, and transparent text is meant to be hidden.
  return color.a > 0.75 && (isNearBlack || isDarkThemeTextColor(value))
}

const isDarkThemeTextColor = (value: string): boolean =>
  DARK_THEME_TEXT_COLORS.some(ink => isSameColor(value, ink))

const isSameColor = (one: string, other: string): boolean =>
  JSON.stringify(parseColorWithAlpha(one)) === JSON.stringify(parseColorWithAlpha(other))

const readStyle = (element: Element, property: string): string =>
  getInlineStyle(element).getPropertyValue(property)

const removeStyle = (element: Element, property: string): void =>
  void getInlineStyle(element).removeProperty(property)

/** Reads a colour from an attribute. Browsers also accept hex digits without "#" there. */
const readColorAttribute = (element: Element, name: string): string =>
  (getAttribute(element, name) ?? '').trim().replace(/^[\da-f]{6}$/i, '#$&')
