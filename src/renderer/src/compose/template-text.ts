// What a template says, without its formatting.

import { parseCanonicalInert } from '#renderer/core/html/canonical-parse.ts'
import { removeElement, selectAll } from '#renderer/core/html/dom-access.ts'

const BLOCKS = 'p, div, li, h1, h2, h3, h4, blockquote'

/** The text with its lines, and at most one empty line in a row. */
export const templatePreviewText = (html: string): string => {
  const root = parseCanonicalInert(html)
  selectAll(root, 'style, script, title').forEach(removeElement)
  for (const lineBreak of selectAll(root, 'br')) Element.prototype.replaceWith.call(lineBreak, '\n')
  for (const block of selectAll(root, BLOCKS)) Element.prototype.append.call(block, '\n')
  const lines = root.textContent.split('\n').map(line => line.replace(/\s+/g, ' ').trim())
  return lines
    .filter((line, index) => line || lines[index - 1])
    .join('\n')
    .trim()
}

/** The text on one line. */
export const templatePlainText = (html: string): string => templatePreviewText(html).replace(/\s+/g, ' ')
