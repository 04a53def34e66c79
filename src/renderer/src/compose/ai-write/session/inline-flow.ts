// Lets a text of several paragraphs continue a line: line breaks replace the paragraphs.

import { parseCanonicalTemplate } from '#renderer/core/html/editor-html.ts'
import { escapeHtml } from '#shared/mail/plain-html.ts'
import { AI_WRITE_BLOCK_CONTENT_SELECTOR, AI_WRITE_LINE_CONTENT_SELECTOR } from '../marks.ts'

/**
 * Each top-level node gives one line or none, and `<br>` joins the lines. Blocks with "a", a lone
 * break and "b" become `a`, an empty line and `b`, thus `a<br><br>b`.
 */
export const flattenBlocksForInline = (html: string): string => {
  const lines: string[] = []
  let isInLine = false
  for (const node of parseCanonicalTemplate(html, document).content.childNodes) {
    const isBlock = node instanceof Element && node.matches(AI_WRITE_BLOCK_CONTENT_SELECTOR)
    // Must come before the loop: even a block that gives no line separates the text around it.
    if (isBlock) isInLine = false
    for (const line of toLine(node)) {
      // Words, links and breaks side by side are one line already.
      lines.push(isInLine ? (lines.pop() ?? '') + line : line)
      isInLine = !isBlock
    }
  }
  const isFilled = (line: string) => line.trim() !== ''
  // Empty lines go only at the two ends; those in between are kept as spacing.
  const start = lines.findIndex(isFilled)
  return start < 0 ? '' : lines.slice(start, lines.findLastIndex(isFilled) + 1).join('<br>')
}

/**
 * Adapts an answer that becomes part of the message to the line in which it stands. `replaced` must still stand before
 * it.
 */
export const flattenGeneratedForInlineFlow = (
  generated: Element | null,
  replaced: Element | null = null,
): void => {
  if (!generated?.matches('div')) return
  // The replaced text is about to go, so what stands before it will be the answer's neighbour.
  const before = replaced?.nextSibling === generated ? replaced.previousSibling : generated.previousSibling
  const isTextBefore = continuesLine(before)
  const isTextAfter = continuesLine(generated.nextSibling)
  // A break at the edge of the replaced text ended a line there, so text on that side doesn't call
  // for flattening.
  const hasTakenBreakBefore = isBreak(findEdge(replaced, 'firstChild', 'nextSibling'))
  const hasTakenBreakAfter = isBreak(findEdge(replaced, 'lastChild', 'previousSibling'))
  if ((isTextBefore && !hasTakenBreakBefore) || (isTextAfter && !hasTakenBreakAfter))
    generated.innerHTML = flattenBlocksForInline(generated.innerHTML)
  // Looks at the answer after flattening. If "x<br>" between "Hi " and "there" becomes "y", the
  // break must return, or "y" and "there" would share a line.
  if (hasTakenBreakAfter && isTextAfter && continuesLine(findEdge(generated, 'lastChild', 'previousSibling')))
    generated.append(document.createElement('br'))
  if (hasTakenBreakBefore && isTextBefore && continuesLine(findEdge(generated, 'firstChild', 'nextSibling')))
    generated.prepend(document.createElement('br'))
}

const toLine = (node: Node): string[] => {
  // `data` is decoded, so a written `&lt;` would turn into markup without escaping.
  if (node instanceof Text) return node.data ? [escapeHtml(node.data)] : []
  if (!(node instanceof Element)) return []
  if (!node.matches('p, div')) return [node.outerHTML]
  const { innerHTML } = node
  const withoutBreaks = innerHTML.replace(/<br ?\/?>/gi, '')
  if (withoutBreaks.trim()) return [innerHTML]
  // A paragraph with only breaks is one empty line, however many it holds; one without content is
  // none.
  return withoutBreaks === innerHTML ? [] : ['']
}

const continuesLine = (node: Node | null): boolean =>
  node instanceof Element
    ? !node.matches(AI_WRITE_LINE_CONTENT_SELECTOR)
    : node instanceof Text && node.data.trim() !== ''

const isBreak = (node: Node | null): boolean => node instanceof Element && node.matches('br')

/** The first or last child that is no blank text. */
const findEdge = (
  element: Element | null,
  edge: 'firstChild' | 'lastChild',
  inwards: 'nextSibling' | 'previousSibling',
): Node | null => {
  // Without an element this is null, so no break counts as taken.
  let node = element?.[edge] ?? null
  while (node instanceof Text && !node.data.trim()) node = node[inwards]
  return node
}
