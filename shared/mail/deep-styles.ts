// Removes styles that would crash the page. The browser reads each bracket of a style within the one around
// it, and a page crashes when some thousand are open at a time: a mail with such a style would take the
// window down whenever it is opened.

import { findAttributes, replaceTags } from './html-tags.ts'

/** Limits the brackets that are open at a time. Real styles nest a dozen. */
const MAX_OPEN = 500

/** Finds opening brackets, also as entities, which a style sheet inside SVG can hold. */
const OPENING = /[({[]|&(?:#0*(?:40|91|123)\b|#x0*(?:28|5b|7b)\b|lpar|lbrack|lsqb|lbrace|lcub)/gi
/** Finds SVG pictures in data addresses, which have styles of their own. */
const DRAWING = /data:image\/svg\+xml([^,"'\s]{0,99}),([^"'\s)>]*)/gi
const STYLE_START = /<style[\t\n\f\r />]/gi
const STYLE_END = /<\/style/gi

/** Skips an unquoted address as a whole, since it can hold brackets. */
const TOKEN = /\\.|\/\*|["']|url\(\s*(?!["'\s])[^)]*\)?|[(){}[\]]|&[#\w]+/gis
const CLOSING_OF: ReadonlyMap<string, string> = new Map([
  ['(', ')'],
  ['[', ']'],
  ['{', '}'],
])

export const dropTooDeepStyles = (html: string): string =>
  dropStyles(
    html.replace(DRAWING, (address, encoding: string, data: string) => {
      const drawing = decodeDrawing(encoding, data)
      return dropStyles(drawing) === drawing ? address : 'data:,'
    }),
  )

const dropStyles = (html: string): string =>
  countsAtMost(html, MAX_OPEN) ? html : dropFromTags(dropSheets(html))

/** Returns an empty text for a picture that cannot be read. */
const decodeDrawing = (encoding: string, data: string): string => {
  try {
    return /;\s*base64$/i.test(encoding) ? atob(decodeURIComponent(data)) : decodeURIComponent(data)
  } catch {
    return ''
  }
}

const countsAtMost = (text: string, most: number): boolean =>
  text.matchAll(OPENING).drop(most).next().done === true

const dropSheets = (html: string): string => {
  let result = ''
  let position = 0
  for (
    let start = endOfNext(STYLE_START, html, 0);
    start >= 0;
    start = endOfNext(STYLE_START, html, position)
  ) {
    STYLE_END.lastIndex = start
    const end = STYLE_END.exec(html)?.index ?? html.length
    result += html.slice(position, isTooDeep(html.slice(start, end)) ? start : end)
    position = end
  }
  return result + html.slice(position)
}

const endOfNext = (pattern: RegExp, text: string, position: number): number => {
  pattern.lastIndex = position
  return pattern.test(text) ? pattern.lastIndex : -1
}

const isTooDeep = (css: string): boolean => {
  if (countsAtMost(css, MAX_OPEN)) return false
  const open: string[] = []
  TOKEN.lastIndex = 0
  for (let found = TOKEN.exec(css); found && open.length <= MAX_OPEN; found = TOKEN.exec(css)) {
    const [token] = found
    const closing = CLOSING_OF.get(token)
    if (closing) open.push(closing)
    else if (token === open.at(-1)) open.pop()
    else if (token.startsWith('&') && !countsAtMost(token, 0)) open.push('')
    // Brackets in a comment or a quoted text do not count.
    else if (token === '/*') TOKEN.lastIndex = endOf(css, '*/', TOKEN.lastIndex)
    else if (token === '"' || token === "'") TOKEN.lastIndex = findTextEnd(css, TOKEN.lastIndex, token)
  }
  return open.length > MAX_OPEN
}

const endOf = (text: string, ending: string, start: number): number => {
  const index = text.indexOf(ending, start)
  return index < 0 ? text.length : index + ending.length
}

/** Loops instead of using a pattern, which would run out of memory on a picture inside the sheet. */
const findTextEnd = (css: string, start: number, quote: string): number => {
  let position = start
  while (position < css.length && css[position] !== quote && css[position] !== '\n')
    position += css[position] === '\\' ? 2 : 1
  return position + 1
}

const dropFromTags = (html: string): string =>
  replaceTags(html, tag => {
    if (countsAtMost(tag.attributeText, MAX_OPEN)) return undefined
    const kept = findAttributes(tag)
      .filter(({ name, value }) => isAddress(name, value) || countsAtMost(value, MAX_OPEN))
      .map(({ start, end }) => ` ${tag.attributeText.slice(start, end)}`)
    return tag.opening + [...kept].join('') + tag.ending
  })

const isAddress = (name: string, value: string): boolean =>
  /(?:href|src)$/.test(name) && !/^\s*data:/i.test(value)
