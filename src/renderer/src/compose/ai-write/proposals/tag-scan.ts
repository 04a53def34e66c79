// Reads the tags of an HTML source without building a document, so that the source can be cut at exact places. A quote
// can hold anybody's HTML: whatever that is, each function passes over the text a fixed number of times.

export type TagToken = Readonly<{
  start: number
  /** The place behind the ">". */
  end: number
  /** In lower case. */
  name: string
  closing: boolean
  selfClosing: boolean
  /** The source from the name to the ">". */
  attrs: string
}>

const TAG_NAME = /[a-z][a-z\d:-]*/iy

/** Elements whose content holds no tags. */
const RAW_TEXT_TAGS = new Set([
  'iframe',
  'noembed',
  'noframes',
  'script',
  'style',
  'textarea',
  'title',
  'xmp',
])

const VOID_TAGS = new Set('area base br col embed hr img input link meta param source track wbr'.split(' '))

/** Finds all tags. One without an end stops the scan: nothing behind it is a tag for certain. */
export function* tokenizeTags(html: string): Generator<TagToken, void> {
  /**
   * Names of which no closing tag follows any more. Without this, each such element would search the rest of the text
   * again.
   */
  const unclosed = new Set<string>()
  let position = 0
  while (true) {
    const start = html.indexOf('<', position)
    if (start === -1) return
    if (html.startsWith('<!--', start)) {
      position = findEndOf('-->', html, start + 4)
      continue
    }
    if (html[start + 1] === '!' || html[start + 1] === '?') {
      position = findEndOf('>', html, start)
      continue
    }
    const closing = html[start + 1] === '/'
    TAG_NAME.lastIndex = start + (closing ? 2 : 1)
    const name = TAG_NAME.exec(html)?.[0].toLowerCase()
    if (!name) {
      position = start + 1
      continue
    }
    const nameEnd = TAG_NAME.lastIndex
    const end = findTagEnd(html, nameEnd)
    if (end === -1) return
    const attrs = html.slice(nameEnd, end - 1)
    const selfClosing = attrs.trimEnd().endsWith('/')
    yield { start, end, name, closing, selfClosing, attrs }
    position = end
    if (closing || selfClosing || !RAW_TEXT_TAGS.has(name) || unclosed.has(name)) continue
    const closingTag = new RegExp(`</${name}`, 'gi')
    closingTag.lastIndex = end
    const found = closingTag.exec(html)
    if (found) position = found.index
    else unclosed.add(name)
  }
}

/**
 * Creates a function that tells where the element of an opening tag ends. One that is never closed ends with the text.
 */
export const readElementEnds = (html: string): ((tag: TagToken) => number) => {
  const ends = new Map<number, number>()
  const openByName = new Map<string, number[]>()
  for (const tag of tokenizeTags(html)) {
    const open = openByName.get(tag.name) ?? []
    openByName.set(tag.name, open)
    const start = tag.closing ? open.pop() : undefined
    if (start !== undefined) ends.set(start, tag.end)
    if (opensElement(tag)) open.push(tag.start)
  }
  return tag => (opensElement(tag) ? (ends.get(tag.start) ?? html.length) : tag.end)
}

/** Whether something can stand between this tag and a closing one. */
export const opensElement = ({ name, closing, selfClosing }: TagToken): boolean =>
  !closing && !selfClosing && !VOID_TAGS.has(name)

/** Attributes by their names in lower case, with the values as written. */
export const parseAttrs = (attrs: string): ReadonlyMap<string, string> => {
  const values = new Map<string, string>()
  for (const [, name = '', quoted, apostrophed, bare] of attrs.matchAll(
    /([^\s"'/=]+)(?:\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s"']+)))?/g,
  )) {
    const key = name.toLowerCase()
    // When a name comes twice, the first one counts.
    if (!values.has(key)) values.set(key, quoted ?? apostrophed ?? bare ?? '')
  }
  return values
}

export const classList = (attrs: ReadonlyMap<string, string>): readonly string[] =>
  (attrs.get('class') ?? '').split(/\s+/).filter(Boolean)

const findEndOf = (text: string, html: string, from: number): number => {
  const at = html.indexOf(text, from)
  return at === -1 ? html.length : at + text.length
}

/** The place behind the first ">" outside a quoted value, or -1. */
const findTagEnd = (html: string, from: number): number => {
  for (let at = from; at < html.length; at++) {
    const character = html.charAt(at)
    if (character === '>') return at + 1
    if (character !== '"' && character !== "'") continue
    at = html.indexOf(character, at + 1)
    if (at === -1) return -1
  }
  return -1
}
