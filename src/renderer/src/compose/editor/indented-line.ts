import { AI_WRITE_BLOCK_CONTENT_SELECTOR } from '../ai-write/marks.ts'
import { elementAt } from './element-at.ts'

/**
 * Whether the range ends an indented line. There the browser joins only another line to the text, and would put a link
 * or a bold word below it.
 */
export const endsIndentedLine = ({ endContainer, endOffset }: Range): boolean => {
  const line = elementAt(endContainer)?.closest(AI_WRITE_BLOCK_CONTENT_SELECTOR)
  if (line?.parentElement?.localName !== 'blockquote') return false
  const rest = new Range()
  rest.selectNodeContents(line)
  rest.setStart(endContainer, endOffset)
  return rest.toString().trim() === ''
}
