// Newlines in HTML text: those that a sender meant as line breaks become `br`, those between blocks go.

import { parseCanonicalDocument } from './canonical-parse.ts'
import {
  getDocumentPart,
  getInlineStyle,
  getLocalName,
  getParentElement,
  listAncestors,
  listTextNodes,
} from './dom-access.ts'

export type MaterializedNewlines = Readonly<{ html: string; nodes: number; newlines: number }>

const toSet = (words: string): ReadonlySet<string> => new Set(words.split(/\s+/))

const PRESERVING_VALUES = toSet('pre pre-wrap pre-line break-spaces preserve preserve-breaks')
/** Elements in which a `br` would be read as text. */
const TEXT_ONLY_ELEMENTS = toSet('script style textarea title xmp noembed noframes iframe plaintext option')
const CODE_ELEMENTS = toSet('code svg math').union(TEXT_ONLY_ELEMENTS)
const TABLE_STRUCTURE = toSet('table thead tbody tfoot tr colgroup')
const LINE_BOUNDARIES =
  toSet(`address article aside blockquote br caption center dd details div dl dt fieldset
  figcaption figure footer form h1 h2 h3 h4 h5 h6 header hr li main nav ol p pre section summary td th ul`).union(
    TABLE_STRUCTURE,
  )
const LINE_BREAK = /\r?\n/
const COLLAPSIBLE_WHITESPACE = /[ \t\n\r\f]/g
const GAP = /^[ \t\n\r\f\u00a0]+$/

export const convertLooseNewlinesToBr = (root: Node): void => {
  const isPreformatted = createPreformattedTest(root)
  for (const node of listTextNodes(root)) {
    const text = node.data
    if (!text.includes('\n') || text.trim() === '' || isPreformatted(node)) continue
    if (listAncestors(node, root).some(ancestor => CODE_ELEMENTS.has(getLocalName(ancestor)))) continue
    // Beside a line boundary a newline only lays out the source.
    const start = meetsLineBoundary(node, 'previousSibling', root) ? text.length - text.trimStart().length : 0
    const end = meetsLineBoundary(node, 'nextSibling', root) ? text.trimEnd().length : text.length
    const core = text.slice(start, end)
    if (!core.includes('\n')) continue
    if (start > 0) node.before(text.slice(0, start))
    if (end < text.length) node.after(text.slice(end))
    replaceWithLines(node, core.split(LINE_BREAK))
  }
}

/** Word processors and spreadsheets say who they are, and break the lines of their source anywhere. */
const NAMED_GENERATOR = /<meta\s[^<>]*\bname=["']?(?:generator|progid)\b/i

/**
 * Turns the newlines of foreign HTML into line breaks or blanks, as they were meant. `source` is the HTML as it came,
 * which still names the program that wrote it; `plainText` is the same content as text, if it came along.
 */
export const convertForeignNewlines = (root: Node, source: string, plainText = ''): void => {
  if (NAMED_GENERATOR.test(source) || hasSourceLines(root, plainText)) joinSourceLines(root)
  else convertLooseNewlinesToBr(root)
}

/**
 * Whether the plain text has no line break where the HTML has a newline. Some browsers copy a page with the lines of
 * its source.
 */
const hasSourceLines = (root: Node, plainText: string): boolean => {
  if (!plainText) return false
  // Without indentation and empty lines, as the words beside a break are compared.
  const lines = plainText.split('\n').map(line => line.trim())
  const plain = lines.filter(Boolean).join('\n')
  const isPreformatted = createPreformattedTest(root)
  const broken = listTextNodes(root).filter(node => node.data.trim().includes('\n') && !isPreformatted(node))
  // A few texts are enough, and each search may read the whole plain text.
  return broken.slice(0, 20).some(node => {
    const [first = '', second = ''] = node.data.trim().split(/\s*\n\s*/, 2)
    const [before, after] = [first.split(/\s/).at(-1), second.split(/\s/, 1)[0]]
    return plain.includes(`${before} ${after}`) && !plain.includes(`${before}\n${after}`)
  })
}

const joinSourceLines = (root: Node): void => {
  const isPreformatted = createPreformattedTest(root)
  for (const node of listTextNodes(root)) {
    if (!node.data.includes('\n') || isPreformatted(node)) continue
    const text = node.data.replace(/[ \t\n]+/g, gap => (gap.includes('\n') ? ' ' : gap))
    // An editing command would make a lasting blank of it.
    const isFirst = !node.previousSibling && isLineBoundary(node.parentNode)
    node.data = isFirst ? text.replace(/^ /, '') : text
  }
}

/**
 * Finds `white-space` in a style sheet or on the body. Plain text made of such HTML lacks the lines that the style
 * keeps.
 */
const KEEPS_LINES = /<(?:style|body|!--)[^<]*\bwhite-space(?:-collapse)?\s*:\s*(?:pre|break)/i

/** Does the same as `convertForeignNewlines` for HTML that is a text. */
export const materializeLooseNewlines = (html: string, source = html, plainText = ''): string => {
  if (!html.includes('\n')) return html
  const parsed = new DOMParser().parseFromString(html, 'text/html')
  const reliableText = KEEPS_LINES.test(source) ? '' : plainText
  convertForeignNewlines(getDocumentPart(parsed, 'body'), source, reliableText)
  return serializeContent(parsed)
}

/** Writes the lines that `white-space` keeps as `br`, since many mail clients drop this style. */
export const materializeStyledPreNewlines = (html: string): MaterializedNewlines => {
  const unchanged = { html, nodes: 0, newlines: 0 }
  if (!html.includes('\n') || !/white-space/i.test(html)) return unchanged
  const parsed = parseCanonicalDocument(html)
  const changed = convertStyledNewlinesToBr(getDocumentPart(parsed, 'body'))
  return changed.nodes > 0 ? { html: serializeContent(parsed), ...changed } : unchanged
}

/** Turns the newlines that `white-space` keeps into `br`. */
export const convertStyledNewlinesToBr = (root: Node): Omit<MaterializedNewlines, 'html'> => {
  const nodes = listTextNodes(root).filter(node => node.data.includes('\n') && isPreservedByStyle(node, root))
  let newlines = 0
  for (const node of nodes) {
    const lines = node.data.split(LINE_BREAK)
    newlines += lines.length - 1
    replaceWithLines(node, lines)
  }
  return { nodes: nodes.length, newlines }
}

/** Removes white space between blocks, which the editor would show as empty lines. No-break spaces stay. */
export const collapseBlockGapWhitespace = (root: Node): void => {
  const isPreformatted = createPreformattedTest(root)
  const gaps = listTextNodes(root).filter(
    node =>
      GAP.test(node.data) &&
      (isLineBoundary(node.previousSibling) || isLineBoundary(node.nextSibling)) &&
      !isPreformatted(node),
  )
  for (const gap of gaps) {
    gap.data = gap.data.replace(COLLAPSIBLE_WHITESPACE, '')
    if (gap.data === '') gap.remove()
  }
}

const isLineBoundary = (node: Node | null): boolean =>
  node instanceof Element && LINE_BOUNDARIES.has(getLocalName(node))

const isBlankText = (node: Node): boolean => node instanceof Text && node.data.trim() === ''

/** Also true at the beginning or end of a block, through the inline elements in between. */
const meetsLineBoundary = (node: Node, side: 'previousSibling' | 'nextSibling', root: Node): boolean => {
  const { [side]: sibling, parentNode: parent } = node
  if (sibling)
    return isLineBoundary(sibling) || (isBlankText(sibling) && meetsLineBoundary(sibling, side, root))
  return !parent || parent === root || isLineBoundary(parent) || meetsLineBoundary(parent, side, root)
}

/**
 * Creates a test whether a text keeps its newlines. The styles of the tree must not change while it is used: it reads
 * each once, because in a long thread of nested quotes every text lies in hundreds of elements.
 */
export const createPreformattedTest = (root: Node) => {
  const known = new Map<Element, boolean>()
  const isPreformatted = (node: Node): boolean => {
    const parent = getParentElement(node)
    if (!parent || parent === root) return false
    const isKept =
      known.get(parent) ??
      (getLocalName(parent) === 'pre' || ownNewlineHandling(parent) === 'keep' || isPreformatted(parent))
    known.set(parent, isKept)
    return isKept
  }
  return isPreformatted
}

const isPreservedByStyle = (node: Node, root: Node): boolean => {
  const ancestors = listAncestors(node, root)
  const names = ancestors.map(getLocalName)
  if (TABLE_STRUCTURE.has(names[0] ?? '')) return false
  if (names.some(name => name === 'pre' || TEXT_ONLY_ELEMENTS.has(name))) return false
  return ancestors.map(ownNewlineHandling).find(handling => handling !== 'inherit') === 'keep'
}

const ownNewlineHandling = (element: Element): 'keep' | 'collapse' | 'inherit' => {
  const style = getInlineStyle(element)
  const value = ['white-space-collapse', 'white-space']
    .map(property => style.getPropertyValue(property))
    .find(written => !['', 'inherit', 'unset'].includes(written))
  if (value) return value.split(' ').some(token => PRESERVING_VALUES.has(token)) ? 'keep' : 'collapse'
  return ['initial', 'revert', 'revert-layer'].includes(style.getPropertyValue('all'))
    ? 'collapse'
    : 'inherit'
}

const replaceWithLines = (node: Text, lines: readonly string[]): void => {
  for (const [index, line] of lines.entries()) {
    if (index > 0) node.before(document.createElement('br'))
    if (line) node.before(line)
  }
  node.remove()
}

const serializeContent = (parsed: Document): string =>
  getDocumentPart(parsed, 'head').innerHTML + getDocumentPart(parsed, 'body').innerHTML
