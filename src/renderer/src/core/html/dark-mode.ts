// Makes mail that was written for white paper readable on the dark surface, and leaves its brand colours alone.
// One pass rewrites inline styles before the mail is drawn, so that nothing flashes white. A second one, on computed
// styles, reaches what comes from style sheets, attributes and named colours.

import {
  getAttribute,
  getInlineStyle,
  getLocalName,
  getOwnerDocument,
  getParentElement,
  parseInertBody,
  removeAttribute,
  selectAll,
  setAttribute,
} from './dom-access.ts'
import {
  contrastRatio,
  type EmailThemeColors,
  getLuminance,
  isChromatic,
  isDarkColor,
  isLightBackground,
  isNearWhite,
  parseColor,
  type Rgb,
} from './email-colors.ts'
import {
  extractColorFromShorthand,
  extractLastBackground,
  parseFontSize,
  parseStyleString,
  replaceColorInShorthand,
  serializeStyle,
} from './inline-style.ts'

const BG_REWRITTEN_ATTR = 'data-vdv-bg'
/** The attribute that keeps the style with which the mail came. */
export const WRITTEN_STYLE_ATTR = 'data-vdv-style'
const DRAWN_ELEMENTS = ':not(script, style, link)'
const BORDER_SHORTHANDS = ['border', 'border-left', 'border-right', 'border-top', 'border-bottom']
const WHITE: Rgb = { r: 255, g: 255, b: 255 }
const BLACK: Rgb = { r: 0, g: 0, b: 0 }
const LARGE_TEXT_CONTRAST = 3
const NORMAL_TEXT_CONTRAST = 4.5

type DrawnText = Readonly<{
  element: Element
  color: Rgb
  chromaticBackground: Rgb | null
  isNormalSize: boolean
}>

export const applyDarkModeRewrite = (html: string, colors: EmailThemeColors): string => {
  if (!html) return html
  const body = parseInertBody(html)
  // A mail could use this attribute to hide styles from the sanitizer.
  for (const element of selectAll(body, `[${WRITTEN_STYLE_ATTR}]`))
    removeAttribute(element, WRITTEN_STYLE_ATTR)
  const findBehind = createBackgroundSearch(
    null,
    element => extractLastBackground(getAttribute(element, 'style') ?? '')?.[1],
  )
  for (const element of selectAll(body, `[style]${DRAWN_ELEMENTS}`))
    rewriteInlineStyle(element, colors, findBehind)
  return body.innerHTML
}

export const runDarkModeRuntimePass = (frameDocument: Document, colors: EmailThemeColors): void => {
  const body: Element | null = Reflect.get(Document.prototype, 'body', frameDocument)
  if (body) runDarkModeRuntimePassOn(body, colors)
}

/** Rewrites the descendants of an element that is laid out. */
export const runDarkModeRuntimePassOn = (root: Element, colors: EmailThemeColors): void => {
  if (!Reflect.get(Document.prototype, 'defaultView', getOwnerDocument(root))) return
  const elements = selectAll(root, DRAWN_ELEMENTS)
  for (const element of elements) {
    const { backgroundColor, borderColor } = getComputedStyle(element)
    const surface = chooseSurface(parseColor(backgroundColor), colors)
    if (surface) {
      forceStyle(element, 'background-color', surface)
      setAttribute(element, BG_REWRITTEN_ATTR, '1')
    }
    if (isLightBorder(parseColor(borderColor))) forceStyle(element, 'border-color', colors.secondaryContainer)
  }
  // Only now are the backgrounds final that text is judged against.
  const findBehind = createBackgroundSearch(root, element => getComputedStyle(element).backgroundColor)
  for (const element of elements) {
    const color = parseColor(getComputedStyle(element).color)
    if (!color) continue
    const chromaticBackground = findBehind(element)
    const isNormalSize = !isLargeTextComputed(element)
    const readable = chooseTextColor({ element, color, chromaticBackground, isNormalSize }, colors)
    if (readable) forceStyle(element, 'color', readable)
  }
}

/**
 * Restores the mail's own styles where text is selected, so that it can be copied, and returns how to undo that. The
 * HTML must have gone through the first pass. Restoring a whole long newsletter would take seconds to copy one word.
 */
export const showWrittenStyles = (root: Element): (() => void) => {
  const selection = Document.prototype.getSelection.call(getOwnerDocument(root))
  const rewritten = selectAll(root, `[${WRITTEN_STYLE_ATTR}]`)
    .filter(element => selection?.containsNode(element, true))
    .map(element => ({
      element,
      style: getAttribute(element, 'style') ?? '',
      written: getAttribute(element, WRITTEN_STYLE_ATTR) ?? '',
    }))
  for (const { element, written } of rewritten) {
    setAttribute(element, 'style', written)
    removeAttribute(element, WRITTEN_STYLE_ATTR)
  }
  return () => {
    for (const { element, style, written } of rewritten) {
      setAttribute(element, 'style', style)
      setAttribute(element, WRITTEN_STYLE_ATTR, written)
    }
  }
}

const forceStyle = (element: Element, property: string, value: string): void => {
  if (getAttribute(element, WRITTEN_STYLE_ATTR) === null)
    setAttribute(element, WRITTEN_STYLE_ATTR, getAttribute(element, 'style') ?? '')
  getInlineStyle(element).setProperty(property, value, 'important')
}

const rewriteInlineStyle = (
  element: Element,
  colors: EmailThemeColors,
  findBehind: BackgroundSearch,
): void => {
  const written = getAttribute(element, 'style') ?? ''
  const style = parseStyleString(written)
  const changes = new Map<string, string>()

  // A shorthand with a picture or a position in it is no colour, and is left to the second pass.
  const [backgroundProperty, backgroundValue] = extractLastBackground(written) ?? []
  const background = parseColor(backgroundValue)
  const surface = chooseSurface(background, colors)
  if (backgroundProperty && surface) {
    changes.set(backgroundProperty, surface)
    setAttribute(element, BG_REWRITTEN_ATTR, '1')
  }

  if (isLightBorder(parseColor(style.get('border-color'))))
    changes.set('border-color', colors.secondaryContainer)
  for (const property of BORDER_SHORTHANDS) {
    const border = style.get(property)
    if (border && isLightBorder(extractColorFromShorthand(border))) {
      changes.set(property, replaceColorInShorthand(border, colors.secondaryContainer))
    }
  }

  const color = parseColor(style.get('color'))
  if (color) {
    const hasOwn = !surface && background && isChromatic(background)
    const chromaticBackground = hasOwn ? background : findBehind(getParentElement(element))
    const isNormalSize = isConfirmedNormalText(style.get('font-size'), style.get('font-weight'))
    const readable = chooseTextColor({ element, color, chromaticBackground, isNormalSize }, colors)
    if (readable) changes.set('color', readable)
  }

  if (changes.size === 0) return
  setAttribute(element, WRITTEN_STYLE_ATTR, written)
  setAttribute(element, 'style', serializeStyle(new Map([...style, ...changes])))
}

/** Returns the new background, or null where the mail's own may stay. */
const chooseSurface = (background: Rgb | null, colors: EmailThemeColors): string | null => {
  if (!background || !isLightBackground(background)) return null
  return isNearWhite(background) ? colors.surface : colors.surfaceContainer
}

const isLightBorder = (color: Rgb | null): boolean =>
  color !== null && getLuminance(color) > 180 && !isChromatic(color)

/** Returns the new text colour, or null where the text is readable as it is. */
const chooseTextColor = (text: DrawnText, colors: EmailThemeColors): string | null => {
  const { color, chromaticBackground: background } = text
  if (background) {
    if (contrastRatio(color, background) >= LARGE_TEXT_CONTRAST) return null
    return contrastRatio(WHITE, background) >= contrastRatio(BLACK, background) ? '#ffffff' : '#000000'
  }
  const fallback = getLocalName(text.element) === 'a' ? colors.link : colors.text
  if (!isChromatic(color)) return isDarkColor(color) ? fallback : null
  const needed = text.isNormalSize ? NORMAL_TEXT_CONTRAST : LARGE_TEXT_CONTRAST
  return contrastRatio(color, parseColor(colors.surfaceContainer) ?? BLACK) < needed ? fallback : null
}

/** The nearest coloured background, from this element outwards. */
type BackgroundSearch = (start: Element | null) => Rgb | null

/**
 * Creates a search that remembers each result: many thousand elements can lie within the same five hundred. The
 * backgrounds must be final by then.
 */
const createBackgroundSearch = (
  end: Element | null,
  readBackground: (element: Element) => string | undefined,
): BackgroundSearch => {
  const known = new Map<Element, Rgb | null>()
  return start => {
    const passed: Element[] = []
    let found: Rgb | null = null
    for (let element = start; element && element !== end; element = getParentElement(element)) {
      const remembered = known.get(element)
      if (remembered !== undefined) {
        found = remembered
        break
      }
      passed.push(element)
      const background = readBackground(element) ?? ''
      const color = parseColor(background)
      if (color && isChromatic(color) && getAttribute(element, BG_REWRITTEN_ATTR) === null) {
        found = color
        break
      }
      // A dark card hides every colour behind it, also one that was white before. One that became transparent does not.
      if (color && !/^rgba/i.test(background)) break
    }
    for (const element of passed) known.set(element, found)
    return found
  }
}

/** Whether the inline style says that the text is not large. False also where it does not tell the size. */
const isConfirmedNormalText = (fontSize = '', fontWeight = ''): boolean => {
  const parsed = parseFontSize(fontSize)
  if (!parsed) return false
  const isBold = /^bold(er)?$/i.test(fontWeight) || Number.parseInt(fontWeight, 10) >= 700
  const [large, largeWhenBold] = parsed.unit === 'pt' ? [18, 14] : [24, 18.67]
  return parsed.size < (isBold ? largeWhenBold : large)
}

const isLargeTextComputed = (element: Element): boolean => {
  const { fontSize, fontWeight } = getComputedStyle(element)
  return parseFontSize(fontSize) !== null && !isConfirmedNormalText(fontSize, fontWeight)
}
