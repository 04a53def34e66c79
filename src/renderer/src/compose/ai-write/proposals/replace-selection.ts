// Replaces a selected text within the HTML source of a segment.

import { parseCanonicalHtml, parseCanonicalInert } from '#renderer/core/html/canonical-parse.ts'
import { listAncestors, listNodes, matchesSelector } from '#renderer/core/html/dom-access.ts'
import type { EditorSnapshot, MutationRejection } from '#shared/types/ai-write.ts'
import { isSameShell } from '../session/join-halves.ts'
import { codePointOffsetToIndex, countCodePoints } from './code-points.ts'

type Selection = EditorSnapshot['selections'][string]
export type ReplacedSelection = Readonly<{ html: string } | { rejection: MutationRejection }>
type Place = Readonly<{ from: number; to: number }>

const STALE: ReplacedSelection = {
  rejection: { code: 'stale_revision', detail: 'Selection position is stale or ambiguous' },
}
const DEFORMED: ReplacedSelection = {
  rejection: {
    code: 'malformed_proposal',
    detail: 'Selection replacement produces invalid HTML structure',
  },
}

/** Without a `document` the source is cut as text, even where a tag begins or ends within the selection. */
export const replaceSelection = (
  html: string,
  selection: Selection,
  replacement: string,
  document?: Document,
): ReplacedSelection => {
  const place = findPlace(html, selection)
  if (!place) return STALE
  const spliced = html.slice(0, place.from) + replacement + html.slice(place.to)
  return document ? replaceNodes(html, place, replacement, spliced) : { html: spliced }
}

const findPlace = (html: string, { text, start, end }: Selection): Place | null => {
  if (!text) return null
  if (start === undefined && end === undefined) {
    const from = html.indexOf(text)
    const isOnlyOne = from !== -1 && html.indexOf(text, from + 1) === -1
    return isOnlyOne ? { from, to: from + text.length } : null
  }
  const isRange =
    Number.isInteger(start) &&
    Number.isInteger(end) &&
    0 <= Number(start) &&
    Number(start) < Number(end) &&
    Number(end) <= countCodePoints(html)
  if (!isRange) return null
  const from = codePointOffsetToIndex(html, Number(start))
  return html.startsWith(text, from) && from + text.length === codePointOffsetToIndex(html, Number(end))
    ? { from, to: from + text.length }
    : null
}

/**
 * Replaces a selection that may begin in one paragraph and end in the next. What is left of the two then becomes one.
 */
const replaceNodes = (
  html: string,
  { from, to }: Place,
  replacement: string,
  spliced: string,
): ReplacedSelection => {
  const [startMark, endMark] = ['start', 'end'].map(name => `ai-selection-${name}-${crypto.randomUUID()}`)
  const marked = `${html.slice(0, from)}<!--${startMark}-->${html.slice(from, to)}<!--${endMark}-->${html.slice(to)}`
  // Nothing loads in a document that is not shown.
  const root = parseCanonicalInert(marked)
  const comments = listNodes(root, NodeFilter.SHOW_COMMENT) as Comment[]
  const start = comments.find(({ data }) => data === startMark)
  const end = comments.find(({ data }) => data === endMark)
  // The selection begins or ends inside a tag.
  if (!start || !end) return STALE
  const isSourceKept =
    root.innerHTML.replace(`<!--${startMark}-->`, '').replace(`<!--${endMark}-->`, '') === html

  const [first, second] = [start, end].map(comment =>
    listAncestors(comment, root).find(element => matchesSelector(element, 'div, p')),
  )
  const range = root.ownerDocument.createRange()
  range.setStartAfter(start)
  range.setEndBefore(end)
  range.deleteContents()
  const content = root.ownerDocument.createDocumentFragment()
  content.append(...parseCanonicalHtml(replacement, root.ownerDocument, range).childNodes)
  range.insertNode(content)
  if (
    first &&
    second &&
    first !== second &&
    first.parentNode === second.parentNode &&
    isSameShell(first, second)
  )
    joinParagraphs(first, second)
  start.remove()
  end.remove()

  const result = root.innerHTML
  // The source keeps its exact form wherever it can.
  if (parseCanonicalInert(spliced).innerHTML === result) return { html: spliced }
  const isStable = parseCanonicalInert(result).innerHTML === result
  return isSourceKept && isStable ? { html: result } : DEFORMED
}

const joinParagraphs = (first: Element, second: Element): void => {
  while (first.nextSibling && first.nextSibling !== second) first.append(first.nextSibling)
  first.append(...second.childNodes)
  second.remove()
}
