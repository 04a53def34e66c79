import { listTextNodes } from '#renderer/core/html/dom-access.ts'
import { createPreformattedTest } from '#renderer/core/html/html-newlines.ts'

/**
 * Keeps the blank at the start or end of what is pasted. At the end of a line or beside a link the browser would drop
 * an ordinary one, and join two words. `text` is the same content as plain text: HTML has blanks that nobody copied.
 */
export const keepOuterBlanks = (content: HTMLElement, text: string, place: Range): void => {
  const texts = listTextNodes(content)
  const isPreformatted = createPreformattedTest(content)
  // Beside the cells of a table a blank would become a line above it. Code keeps its blanks by itself.
  const joinsWords = (node: Text) => !node.parentElement?.closest('table') && !isPreformatted(node)
  const [first, last] = [texts[0], texts.at(-1)]
  if (
    first &&
    text.startsWith(' ') &&
    joinsWords(first) &&
    !isWithinText(place.startContainer, place.startOffset)
  )
    first.data = first.data.replace(/^ /, '\u00a0')
  if (last && text.endsWith(' ') && joinsWords(last) && !isWithinText(place.endContainer, place.endOffset))
    last.data = last.data.replace(/ $/, '\u00a0')
}

const isWithinText = (node: Node, offset: number): boolean =>
  node instanceof Text && offset > 0 && offset < node.length
