// Reads and writes the text of a `style` attribute. Unlike the browser's parser it keeps values as they were written.

import { parseColor, type Rgb } from './email-colors.ts'

type Declaration = readonly [property: string, value: string]

const HEX_IN_SHORTHAND = /#[\da-f]{3,8}\b/i
const RGB_IN_SHORTHAND = /rgba?\s*\([^()]*\)/i

/** Splits at the semicolons outside quotes and parentheses. */
export const splitDeclarations = (style: string): string[] => {
  const parts: string[] = []
  let start = 0
  // Stops at zero on a stray `)`. A negative depth would keep later semicolons from splitting.
  let depth = 0
  // The quote character that opened the current string, or empty outside one. While it is set,
  // semicolons and parentheses do not count, so `font-family: "a;b"; color: red` gives two parts.
  let quote = ''
  for (let at = 0; at < style.length; at++) {
    const character = style[at]
    if (quote) {
      if (character === quote && style[at - 1] !== '\\') quote = ''
    } else if (character === '"' || character === "'") quote = character
    else if (character === '(') depth++
    else if (character === ')') depth = Math.max(0, depth - 1)
    else if (character === ';' && depth === 0) {
      parts.push(style.slice(start, at))
      start = at + 1
    }
  }
  return [...parts, style.slice(start)]
}

const parseDeclarations = (style: string): Declaration[] =>
  splitDeclarations(style).flatMap((part): Declaration[] => {
    // Only the first colon separates, so `background: url(data:x)` keeps its second one. Without a
    // colon the property comes out empty and the part is dropped, as is the empty part after a
    // final semicolon.
    const colon = part.indexOf(':')
    const property = part.slice(0, Math.max(colon, 0)).trim().toLowerCase()
    const value = part.slice(colon + 1).trim()
    return property && value ? [[property, value]] : []
  })

export const parseStyleString = (style: string): Map<string, string> => new Map(parseDeclarations(style))

export const serializeStyle = (declarations: ReadonlyMap<string, string>): string =>
  [...declarations].map(([property, value]) => `${property}: ${value}`).join('; ')

/**
 * Searches the list, since a map keeps a repeated property at its first position. In `background:
 * red; background-color: blue; background: green` the map would end with blue, the list with
 * green.
 */
export const extractLastBackground = (style: string): Declaration | undefined =>
  parseDeclarations(style).findLast(
    ([property]) => property === 'background' || property === 'background-color',
  )

const findColorPattern = (value: string): RegExp =>
  HEX_IN_SHORTHAND.test(value) ? HEX_IN_SHORTHAND : RGB_IN_SHORTHAND

export const extractColorFromShorthand = (value: string): Rgb | null =>
  parseColor(findColorPattern(value).exec(value)?.[0])

/**
 * Replaces the first match only. The function keeps a `$` in the colour literal.
 */
export const replaceColorInShorthand = (value: string, color: string): string =>
  value.replace(findColorPattern(value), () => color)

/**
 * Gives null for other units and for malformed numbers such as `1.2.3px`.
 */
export const parseFontSize = (value: string): Readonly<{ size: number; unit: 'px' | 'pt' }> | null => {
  const [, digits, unit] = /^([\d.]+)\s*(px|pt)$/.exec(value.trim().toLowerCase()) ?? []
  const size = Number(digits)
  return Number.isNaN(size) ? null : { size, unit: unit === 'pt' ? 'pt' : 'px' }
}
