import { listTextNodes } from '#renderer/core/html/dom-access.ts'
import { createPreformattedTest } from '#renderer/core/html/html-newlines.ts'

/**
 * The browser keeps an ordinary blank only within a text. At the end of a line or beside a link it would drop the one that
 * begins or ends what is pasted, and join two words. `text` is the same as plain text: HTML has blanks that nobody copied.
 */
export const keepOuterBlanks = (content: HTMLElement, text: string, place: Range): void => {
  const texts = listTextNodes(content)
  const isPreformatted = createPreformattedTest(content)
  // Beside the cells of a table it would become a line above that. Code keeps its blanks by itself.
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
