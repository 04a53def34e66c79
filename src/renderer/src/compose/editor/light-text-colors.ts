// Removes light colours of letters from pasted text. Browsers copy the light letters of a dark page, but often not its
// background, and nobody could read them on white. Links that are moved within a message lose the colour of our UI.

import {
  getInlineStyle,
  getParentElement,
  listElements,
  matchesSelector,
} from '#renderer/core/html/dom-access.ts'
import { contrastRatio, isChromatic } from '#renderer/core/html/email-colors.ts'
import { sanitizeElement } from '../body/color-scrub.ts'
import { parseColorWithAlpha } from '../body/css-colors.ts'

const WHITE = { r: 255, g: 255, b: 255 }
const LOWEST_CONTRAST = 2

/** Removes the colours, except on a background of their own. */
export const removeLightTextColors = (content: HTMLElement): void => {
  const counts = { colorsStripped: 0, backgroundsStripped: 0 }
  const onPaint = new Set<Element | null>()
  for (const element of listElements(content)) {
    if (onPaint.has(getParentElement(element)) || sanitizeElement(element, counts)) onPaint.add(element)
    else if (isLightGrey(getInlineStyle(element).color) || isLinkInOurColor(element))
      getInlineStyle(element).removeProperty('color')
  }
}

const isLinkInOurColor = (element: Element): boolean => {
  const { color } = getInlineStyle(element)
  if (!color || !matchesSelector(element, 'a')) return false
  const tokens = getComputedStyle(document.body)
  // `--accent-link` is the colour of the light theme, in which text is copied.
  return ['--color-text-link', '--accent-link'].some(token => {
    const ours = parseColorWithAlpha(tokens.getPropertyValue(token))
    return ours !== null && JSON.stringify(ours) === JSON.stringify(parseColorWithAlpha(color))
  })
}

const isLightGrey = (value: string): boolean => {
  const color = parseColorWithAlpha(value)
  return color !== null && color.a > 0 && !isChromatic(color) && contrastRatio(color, WHITE) < LOWEST_CONTRAST
}
