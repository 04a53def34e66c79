// Shows a text before and after a change as one: what was removed is struck through, what was added is tinted. This
// HTML can come from others, so no property of an element is read that a form field of the same name would hide.

import {
  getAttribute,
  getChildNodes,
  getLocalName,
  matchesSelector,
  removeAttribute,
  selectAll,
  setAttribute,
} from '#renderer/core/html/dom-access.ts'
import { parseCanonicalTemplate } from '#renderer/core/html/editor-html.ts'
import { SPLIT_AFTER, SPLIT_BEFORE } from '../session/join-halves.ts'
import { compareLists, type Stretch } from './compare-lists.ts'
import { compareWords, countSameEnds } from './compare-words.ts'

type PreviewMode = 'word' | 'paragraph'

type Pair = Stretch<Node>['kept'][number]

type Comparison = Readonly<{
  document: Document
  previewMode: PreviewMode
  onSimplified: () => void
  segmenter: Intl.Segmenter
  deadline: number
  /** Remembers the text of each node, which is asked for again and again while similar nodes are looked for. */
  textOf: (node: Node) => string
}>

const BUDGET_MS = 200

const STYLES = {
  deleted:
    'color:var(--color-text-tertiary);text-decoration:line-through;text-decoration-color:var(--color-error);',
  inserted: 'background-color:var(--color-ai-accent-soft);',
} as const
const GAP_STYLE = ';margin-inline-end:0.3em;'

const BLOCKS_IN_PARAGRAPH = 'p, div, ul, ol, table, blockquote, pre'

/**
 * Builds the marked text. `onSimplified` is called, perhaps several times, when time has run out and whole parts show
 * as changed. Pictures of the result load and handlers run as soon as it exists: pass only scrubbed HTML.
 */
export const buildAiWriteDiff = (
  before: string,
  after: string,
  document: Document,
  onSimplified: () => void = () => undefined,
  previewMode: PreviewMode = 'word',
): DocumentFragment => {
  const old = parseWithoutSplitMarks(before, document)
  const current = parseWithoutSplitMarks(after, document)
  const comparison: Comparison = {
    document,
    previewMode,
    onSimplified,
    segmenter: new Intl.Segmenter(undefined, { granularity: 'word' }),
    deadline: performance.now() + BUDGET_MS,
    textOf: createTextCache(),
  }
  const diff = gather(document, compareChildren(comparison, old, current))
  diff.normalize()
  return diff
}

const parseWithoutSplitMarks = (html: string, document: Document): DocumentFragment => {
  const { content } = parseCanonicalTemplate(html, document)
  for (const half of content.querySelectorAll(`[${SPLIT_BEFORE}], [${SPLIT_AFTER}]`))
    for (const name of [SPLIT_BEFORE, SPLIT_AFTER]) removeAttribute(half, name)
  return content
}

const createTextCache = (): ((node: Node) => string) => {
  const texts = new Map<Node, string>()
  return node => {
    const text = texts.get(node) ?? String(Reflect.get(Node.prototype, 'textContent', node))
    texts.set(node, text)
    return text
  }
}

const gather = (document: Document, nodes: Iterable<Node>): DocumentFragment => {
  const fragment = document.createDocumentFragment()
  for (const node of nodes) fragment.append(node)
  return fragment
}

const timeLeft = ({ deadline }: Comparison): number => Math.max(0, deadline - performance.now())

function* compareChildren(comparison: Comparison, before: Node, after: Node): Generator<Node> {
  const [old, current] = [getChildNodes(before), getChildNodes(after)]
  const stretches = compareLists(old, current, {
    isSame: isSameChild,
    keysOf: listChildKeys,
    timeoutMs: timeLeft(comparison),
  })
  if (!stretches) {
    comparison.onSimplified()
    yield* pairUp(comparison, old, [])
    yield* pairUp(comparison, [], current)
    return
  }
  for (const { removed, added, kept } of stretches) {
    yield* compareReplaced(comparison, removed, added)
    for (const { current: node } of kept) yield comparison.document.importNode(node, true)
  }
}

/**
 * Whether two nodes are the same. Blank text is everywhere, so it counts as the same only beside a node that is the
 * same.
 */
const isSameChild = (old: Node, current: Node): boolean =>
  isEqual(old, current) &&
  (!isBlankText(old) ||
    isEqual(old.previousSibling, current.previousSibling) ||
    isEqual(old.nextSibling, current.nextSibling))

/** Keys that two nodes share whenever `isSameChild` holds for them. */
const listChildKeys = (node: Node): readonly string[] => {
  const source = sourceOf(node)
  return isBlankText(node)
    ? [`${sourceOf(node.previousSibling)}>${source}`, `${source}<${sourceOf(node.nextSibling)}`]
    : [source]
}

const sourceOf = (node: Node | null): string =>
  node instanceof Element ? Reflect.get(Element.prototype, 'outerHTML', node) : `#${node?.nodeValue}`

const isEqual = (one: Node | null, other: Node | null): boolean =>
  one !== null && Node.prototype.isEqualNode.call(one, other)

const isBlankText = (node: Node | undefined): boolean => node instanceof Text && !node.data.trim()

/** Finds what has only been edited, such as a paragraph with another word, among all that was removed and added. */
function* compareReplaced(
  comparison: Comparison,
  removed: readonly Node[],
  added: readonly Node[],
): Generator<Node> {
  const isReplaced = removed.length > 0 && added.length > 0
  const stretches = isReplaced
    ? compareLists(removed, added, {
        isSame: (old, current) => isSimilar(comparison, old, current),
        timeoutMs: timeLeft(comparison),
      })
    : null
  const showsText = ({ old }: Pair) => comparison.textOf(old).trim() !== ''
  if (!stretches?.some(({ kept }) => kept.some(showsText))) {
    yield* pairUp(comparison, removed, added)
    return
  }
  for (const stretch of stretches) {
    yield* pairUp(comparison, stretch.removed, stretch.added)
    for (const { old, current } of stretch.kept) yield* comparePair(comparison, old, current)
  }
}

/** Whether half of the longer text is the same, counted from its two ends. */
const isSimilar = ({ textOf }: Comparison, old: Node, current: Node): boolean => {
  if (isEqual(old, current)) return true
  if (nameOf(old) !== nameOf(current)) return false
  const [text, other] = [textOf(old), textOf(current)]
  if (!text.trim() || !other.trim()) return false
  const { start, end } = countSameEnds(text, other)
  return 2 * (start + end) >= Math.max(text.length, other.length)
}

const nameOf = (node: Node): string => (node instanceof Element ? getLocalName(node) : node.nodeName)

/** Puts old and new nodes side by side. Blank text is never compared with an element. */
function* pairUp(comparison: Comparison, removed: readonly Node[], added: readonly Node[]): Generator<Node> {
  for (let oldAt = 0, newAt = 0; oldAt < removed.length || newAt < added.length; ) {
    const [old, current] = [removed[oldAt], added[newAt]]
    if (isBlankText(old) && current instanceof Element) {
      yield* comparePair(comparison, old, undefined)
      oldAt++
    } else if (isBlankText(current) && old instanceof Element) {
      yield* comparePair(comparison, undefined, current)
      newAt++
    } else {
      yield* comparePair(comparison, old, current)
      oldAt++
      newAt++
    }
  }
}

function* comparePair(
  comparison: Comparison,
  old: Node | undefined,
  current: Node | undefined,
): Generator<Node> {
  const { document, previewMode } = comparison
  if (old && current) {
    if (isEqual(old, current)) {
      yield document.importNode(current, true)
      return
    }
    if (old instanceof Text && current instanceof Text) {
      yield* compareTexts(comparison, old.data, current.data)
      return
    }
    const isInside = old instanceof Element && current instanceof Element && isSameElement(old, current)
    if (isInside && !(previewMode === 'paragraph' && isParagraph(current))) {
      const copy = document.importNode(current, false)
      copy.append(gather(document, compareChildren(comparison, old, current)))
      yield copy
      return
    }
  }
  // An empty line that was replaced by a text is left out, since it would look like a gap above that text.
  if (old && !(current && isEmptyLine(comparison, old))) yield mark(document, old, 'deleted')
  if (current) yield mark(document, current, 'inserted')
}

const isEmptyLine = ({ textOf }: Comparison, node: Node): boolean =>
  node instanceof Element &&
  matchesSelector(node, 'p, div, br') &&
  selectAll(node, ':not(br)').length === 0 &&
  !textOf(node).trim()

/**
 * Whether two elements are the same apart from their content. That a link gets "nofollow" is no change that the user
 * should see.
 */
const isSameElement = (old: Element, current: Element): boolean => {
  const [before, after] = [old, current].map(
    element => Node.prototype.cloneNode.call(element, false) as Element,
  ) as [Element, Element]
  if (isEqual(before, after)) return true
  if (getLocalName(after) !== 'a') return false
  const rel = (getAttribute(after, 'rel') ?? '').split(/\s+/).filter(token => token && token !== 'nofollow')
  if (rel.length > 0) setAttribute(after, 'rel', rel.join(' '))
  else removeAttribute(after, 'rel')
  return isEqual(before, after)
}

const isParagraph = (element: Element): boolean =>
  matchesSelector(element, 'p, div') && selectAll(element, BLOCKS_IN_PARAGRAPH).length === 0

function* compareTexts(comparison: Comparison, before: string, after: string): Generator<Node> {
  const { document, onSimplified, segmenter } = comparison
  const text = (words: readonly string[]): Text => document.createTextNode(words.join(''))
  const stretches = compareWords(before, after, segmenter, () => timeLeft(comparison))
  if (!stretches) {
    onSimplified()
    yield mark(document, text([before]), 'deleted')
    yield mark(document, text([after]), 'inserted')
    return
  }
  for (const { removed, added, kept } of stretches) {
    if (removed.length > 0) yield mark(document, text(removed), 'deleted', added.length > 0 ? GAP_STYLE : '')
    if (added.length > 0) yield mark(document, text(added), 'inserted')
    if (kept.length > 0) yield text(kept.map(({ current }) => current))
  }
}

const mark = (document: Document, node: Node, change: keyof typeof STYLES, moreStyle = ''): Element => {
  const copy = document.importNode(node, true)
  const element = copy instanceof Element ? copy : document.createElement('span')
  if (element !== copy) element.append(copy)
  setAttribute(element, 'data-ai-write-change', change)
  // With a direction of its own for the old text, the new one alone decides on the direction around it.
  if (change === 'deleted' && !getAttribute(element, 'dir')) setAttribute(element, 'dir', 'auto')
  setAttribute(element, 'style', `${getAttribute(element, 'style') ?? ''};${STYLES[change]}${moreStyle}`)
  return element
}
