// Finds the quoted message in the HTML source of a body, and cuts the source around it.

import { FOREIGN_SEPARATOR_IDS, OWN_ANCHOR_IDS, QUOTE_CONTAINER_CLASSES } from '#shared/mail/quote-markers.ts'
import type { QuoteBoundaryKind } from '../../body/quote-boundary.ts'
import {
  classList,
  opensElement,
  parseAttrs,
  readElementEnds,
  type TagToken,
  tokenizeTags,
} from './tag-scan.ts'

/** A body in three slices, which together are the source. */
export type QuotedTailSplit = Readonly<{
  authoredHtml: string
  quotedHtml: string
  /** What the user has written below the quote. */
  trailingHtml: string
  kind: 'none' | QuoteBoundaryKind
  /** Names the element that the quote was known by. Empty without a quote. */
  marker: string
  quoteIsTrailingElement: boolean
  quoteStart: number
}>

type Attributes = ReadonlyMap<string, string>

export const classifyTag = (name: string, attrs: Attributes): QuoteBoundaryKind | null => {
  const id = attrs.get('id') ?? ''
  if (OWN_ANCHOR_IDS.includes(id)) return 'own_top'
  if (name === 'hr' && classList(attrs).includes('gmail_quote_separator')) return 'own_top'
  if (FOREIGN_SEPARATOR_IDS.includes(id)) return 'foreign_separator'
  if (name === 'hr' && attrs.get('data-marker') === '__DIVIDER__') return 'foreign_separator'
  return isQuoteContainerRoot(name, attrs) ? 'foreign_container' : null
}

/**
 * Cuts a body around its quote. A separator counts only where nothing precedes it in the elements around it, which then
 * belong to the quote.
 */
export const splitQuotedTail = (html: string): QuotedTailSplit => {
  const open: TagToken[] = []
  /** Counts the open elements by name, so that a closing tag without an opening one needs no search through them. */
  const openCounts = new Map<string, number>()
  const countOpen = (name: string, change: 1 | -1): void =>
    void openCounts.set(name, (openCounts.get(name) ?? 0) + change)
  /** How many of the open elements, from the outermost on, hold something already. */
  let filledCount = 0
  let previousEnd = 0

  for (const tag of tokenizeTags(html)) {
    if (filledCount < open.length && html.slice(previousEnd, tag.start).trim()) filledCount = open.length
    previousEnd = tag.end
    if (tag.closing) {
      if (!openCounts.get(tag.name)) continue
      const closed = open.splice(open.findLastIndex(({ name }) => name === tag.name))
      for (const { name } of closed) countOpen(name, -1)
      filledCount = open.length
      continue
    }
    const attrs = parseAttrs(tag.attrs)
    const kind = classifyTag(tag.name, attrs)
    if (kind && filledCount === 0) {
      const quote = open[0] ?? tag
      const end = kind === 'foreign_container' ? readElementEnds(html)(quote) : html.length
      return cutQuote(html, { start: quote.start, end, kind, marker: markerOf(tag.name, attrs) })
    }
    if (opensElement(tag)) {
      open.push(tag)
      countOpen(tag.name, 1)
    } else filledCount = open.length
  }
  return cutQuote(html, { start: html.length, end: html.length, kind: 'none', marker: '' })
}

const cutQuote = (
  html: string,
  {
    start,
    end,
    kind,
    marker,
  }: Readonly<{ start: number; end: number }> & Pick<QuotedTailSplit, 'kind' | 'marker'>,
): QuotedTailSplit => {
  const trailingHtml = html.slice(end)
  return {
    authoredHtml: html.slice(0, start),
    quotedHtml: html.slice(start, end),
    trailingHtml,
    kind,
    marker,
    quoteIsTrailingElement: kind !== 'none' && !trailingHtml.trim(),
    quoteStart: start,
  }
}

const isQuoteContainerRoot = (name: string, attrs: Attributes): boolean =>
  classList(attrs).some(token => QUOTE_CONTAINER_CLASSES.includes(token)) ||
  (name === 'blockquote' && attrs.get('type')?.toLowerCase() === 'cite')

/** Names an element by its id, or else by its kind and classes. */
const markerOf = (name: string, attrs: Attributes): string => {
  const id = attrs.get('id')
  return id ? `id:${id}` : [name, ...classList(attrs)].join('.')
}
