// Finds the tags of HTML where a browser would see them, without a DOM. Every character is read a fixed
// number of times: a pattern for a whole tag takes quadratic time on mail whose tags or quotes never close.

export type HtmlTag = Readonly<{
  /** Name in lower case. */
  name: string
  isClosing: boolean
  /** "<" and the name, as written. */
  opening: string
  attributeText: string
  /** ">", or nothing when the text ends inside the tag. */
  ending: string
  start: number
  end: number
}>

export type HtmlAttribute = Readonly<{
  /** Name in lower case. */
  name: string
  /** The text between the quotes as written, entities included. */
  value: string
  /** The quotation mark, or empty for a bare value. */
  quote: string
  /** Places in the attribute text of the tag. */
  start: number
  valueStart: number
  end: number
}>

const MARKUP_START = /<(?:(\/?)([a-z][^\t\n\f\r />]*)|!--|[!?/])/gi
const TAG_START = /<(\/?)([a-z][^\t\n\f\r />]*)/gi
const ATTRIBUTE =
  /([\t\n\f\r /]*)(?:([^>][^\t\n\f\r />=]*)(?:([\t\n\f\r ]*=[\t\n\f\r ]*)(?:"([^"]*)"?|'([^']*)'?|([^\t\n\f\r >]*)))?)?/y
const COMMENT_END = /-->|(?<!<!-?)--!>/g
const DECLARATION_END = />/g

/** The content of these elements is text up to their closing tag, whatever quote is open in it. */
const RAW_TEXT_ENDS: ReadonlyMap<string, RegExp> = new Map(
  ['iframe', 'noembed', 'noframes', 'script', 'style', 'textarea', 'title', 'xmp'].map(name => [
    name,
    new RegExp(`</${name}[\\t\\n\\f\\r />]`, 'gi'),
  ]),
)

/**
 * Yields the tags in document order. What looks like a tag in a comment or in raw text counts too, since
 * inside SVG it can be one, but it ends where they end: a quote that opens there hides no later tag.
 */
export function* findTags(html: string): Generator<HtmlTag> {
  let position = 0
  for (let found = execAt(MARKUP_START, html, 0); found; found = execAt(MARKUP_START, html, position)) {
    const tag = found[2] ? readTag(html, found, 0) : null
    if (tag) yield tag
    position = tag?.end ?? found.index + 2
    const textEnd = findTextEndPattern(found[0], tag)
    if (!textEnd) continue
    const end = execAt(textEnd, html, position)?.index ?? html.length
    yield* findEnclosedTags(html.slice(position, end), position)
    position = end
  }
}

/** Replaces each tag with what `replace` returns. Undefined leaves the tag as it is. */
export const replaceTags = (html: string, replace: (tag: HtmlTag) => string | undefined): string => {
  let result = ''
  let position = 0
  for (const tag of findTags(html)) {
    const replacement = replace(tag)
    if (replacement === undefined) continue
    result += html.slice(position, tag.start) + replacement
    position = tag.end
  }
  return result + html.slice(position)
}

export function* findAttributes({ attributeText }: HtmlTag): Generator<HtmlAttribute> {
  let found = execAt(ATTRIBUTE, attributeText, 0)
  while (found?.[2]) {
    const [whole, gap = '', name, equals = '', doubleQuoted, singleQuoted, bare] = found
    const quote = doubleQuoted !== undefined ? '"' : singleQuoted !== undefined ? "'" : ''
    const start = found.index + gap.length
    const end = found.index + whole.length
    const valueStart = start + name.length + equals.length + quote.length
    yield {
      name: name.toLowerCase(),
      value: doubleQuoted ?? singleQuoted ?? bare ?? '',
      quote,
      start,
      valueStart,
      end,
    }
    found = execAt(ATTRIBUTE, attributeText, end)
  }
}

/** Returns the first attribute of that name, which is the one that a browser takes. */
export const findAttribute = (tag: HtmlTag, name: string): HtmlAttribute | undefined =>
  findAttributes(tag).find(attribute => attribute.name === name)

/** Replaces each stretch from an opening to the nearest closing after it. Both patterns are global. */
export const replaceSpans = (
  html: string,
  opening: RegExp,
  closing: RegExp,
  replace: (span: string) => string,
): string => {
  let result = ''
  let position = 0
  for (let opened = execAt(opening, html, 0); opened; opened = execAt(opening, html, position)) {
    const closed = execAt(closing, html, opened.index)
    if (!closed) break
    const end = closed.index + closed[0].length
    result += html.slice(position, opened.index) + replace(html.slice(opened.index, end))
    position = end
  }
  return result + html.slice(position)
}

const execAt = (pattern: RegExp, text: string, position: number): RegExpExecArray | null => {
  pattern.lastIndex = position
  return pattern.exec(text)
}

const findTextEndPattern = (opening: string, tag: HtmlTag | null): RegExp | undefined => {
  if (!tag) return opening === '<!--' ? COMMENT_END : DECLARATION_END
  return tag.isClosing ? undefined : RAW_TEXT_ENDS.get(tag.name)
}

function* findEnclosedTags(text: string, offset: number): Generator<HtmlTag> {
  let found = execAt(TAG_START, text, 0)
  while (found) {
    const tag = readTag(text, found, offset)
    yield tag
    found = execAt(TAG_START, text, tag.end - offset)
  }
}

const readTag = (text: string, found: RegExpExecArray, offset: number): HtmlTag => {
  const [opening, slash, name = ''] = found
  const attributesStart = found.index + opening.length
  let position = attributesStart
  while (position < text.length && text[position] !== '>') {
    position += execAt(ATTRIBUTE, text, position)?.[0].length ?? 1
  }
  const ending = text.charAt(position)
  return {
    name: name.toLowerCase(),
    isClosing: slash === '/',
    opening,
    attributeText: text.slice(attributesStart, position),
    ending,
    start: offset + found.index,
    end: offset + position + ending.length,
  }
}
