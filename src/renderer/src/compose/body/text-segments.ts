// Cuts a message into the lines that its reader sees: the subject, what the user has written, and what is quoted.

import { getChildNodes, getLocalName, parseInertBody, selectAll } from '#renderer/core/html/dom-access.ts'
import { ANY_QUOTE_CONTAINER, isNestedInQuoteRoot, wrapQuotedTails } from './quote-boundary.ts'

export type ComposeTranslateSegment = Readonly<{
  id: string
  kind: 'subject' | 'body' | 'quoted'
  text: string
}>

type Draft = Readonly<{ subject?: string; bodyHtml?: string; includeQuoted?: boolean }>

const UNSEEN_TAGS = new Set(
  'audio canvas datalist iframe noscript object script select style svg template textarea title video'.split(
    ' ',
  ),
)

const BLOCK_TAGS = new Set(
  [
    'address article aside blockquote body caption center dd details dialog dir div dl dt fieldset figcaption',
    'figure footer form h1 h2 h3 h4 h5 h6 header hr legend li main menu nav ol p pre section summary table',
    'tbody td tfoot th thead tr ul',
  ]
    .join(' ')
    .split(' '),
)

/** Matches any character that can be seen. Editors put unseen ones into empty lines. */
export const VISIBLE_CHARACTER = /[^\s\u200b-\u200d\u2060]/

export const extractComposeTranslateSegments = ({
  subject = '',
  bodyHtml = '',
  includeQuoted = false,
}: Draft): readonly ComposeTranslateSegment[] => {
  const bodyLines: string[] = []
  const quotedLines: string[] = []
  if (bodyHtml.trim()) {
    const body = parseInertBody(bodyHtml)
    wrapQuotedTails(body)
    const quotes = selectAll(body, ANY_QUOTE_CONTAINER).filter(quote => !isNestedInQuoteRoot(quote, body))
    // A line break replaces each quote, because the text before and after it never shares a line.
    for (const quote of quotes) Element.prototype.replaceWith.call(quote, document.createElement('br'))
    flattenLines(body, bodyLines)
    if (includeQuoted) for (const quote of quotes) flattenLines(quote, quotedLines)
  }
  const toSegments = (kind: 'body' | 'quoted', lines: readonly string[]) =>
    lines.map((text, index) => ({ id: `seg-${kind.charAt(0)}${index}`, kind, text }))
  const title = foldWhiteSpace(subject)
  return [
    ...(title ? [{ id: 'seg-subject', kind: 'subject', text: title } as const] : []),
    ...toSegments('body', bodyLines),
    ...toSegments('quoted', quotedLines),
  ]
}

/** Adds the lines below `root` to `lines`. */
export const flattenLines = (root: Node, lines: string[]): void => {
  let line = ''
  const endLine = (): void => {
    if (VISIBLE_CHARACTER.test(line)) lines.push(foldWhiteSpace(line))
    line = ''
  }
  const addChildren = (parent: Node): void => {
    for (const node of getChildNodes(parent)) {
      if (node instanceof Text) line += node.data
      if (!(node instanceof Element)) continue
      const tag = getLocalName(node)
      if (UNSEEN_TAGS.has(tag)) continue
      const breaksLine = tag === 'br' || BLOCK_TAGS.has(tag)
      if (breaksLine) endLine()
      addChildren(node)
      if (breaksLine) endLine()
    }
  }
  addChildren(root)
  endLine()
}

const foldWhiteSpace = (text: string): string => text.replace(/\s+/g, ' ').trim()
