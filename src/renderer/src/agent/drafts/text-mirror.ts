// Converts the body of a draft to plain text, for programs that cannot read HTML.

import { getChildNodes, getDocumentPart, getLocalName } from '#renderer/core/html/dom-access.ts'

const BLOCKS: ReadonlySet<string> = new Set(
  'address article aside blockquote dd div dl dt fieldset figcaption figure footer form h1 h2 h3 h4 h5 h6 header hr li main nav ol p pre section table tbody td tfoot th thead tr ul'.split(
    ' ',
  ),
)
const HIDDEN: ReadonlySet<string> = new Set(['script', 'style', 'template', 'noscript', 'title'])

/**
 * Each block puts a line break on both sides of its text, and the replacements then tidy up:
 * "<p>Hi </p><p>Bye</p>" becomes "\nHi \n\nBye\n", and ends as "Hi\n\nBye". Special spaces become
 * plain ones first, so that the next step also removes them at line ends.
 */
export const htmlToPlainText = (html: string): string => {
  if (!html) return ''
  const parsed = new DOMParser().parseFromString(html, 'text/html')
  return readText(getDocumentPart(parsed, 'body'))
    .replace(/[\u00a0\u2007\u202f]/g, ' ')
    .replace(/(?<![ \t])[ \t]+\n/g, '\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim()
}

/**
 * Goes through the tree depth first. Nodes that are neither text nor elements, such as comments,
 * give no text.
 */
const readText = (node: Node): string => {
  if (node instanceof Text) return node.data
  if (!(node instanceof Element)) return ''
  const name = getLocalName(node)
  if (HIDDEN.has(name)) return ''
  if (name === 'br') return '\n'
  const text = getChildNodes(node).map(readText).join('')
  return BLOCKS.has(name) ? `\n${text}\n` : text
}
