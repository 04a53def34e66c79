// Puts pasted lines into an element of their own if no paragraph holds them. Behind the last word of a paragraph the
// browser would put the second line outside of it, and the caret into the signature below.

import { AI_WRITE_BLOCK_CONTENT_SELECTOR } from '../../ai-write/marks.ts'
import { endsIndentedLine } from '../indented-line.ts'
import { restoreSelection } from '../links/links.ts'

/** The special `br` is how the browser says that a newline ends what was copied. It puts the caret behind that. */
const NO_LOOSE_LINE = `${AI_WRITE_BLOCK_CONTENT_SELECTOR}, br.Apple-interchange-newline`

export const isAtLineEnd = (editor: HTMLElement, { endContainer, endOffset }: Range): boolean => {
  const selection = getSelection()
  const range = selection?.rangeCount ? selection.getRangeAt(0).cloneRange() : null
  if (!selection || !range) return false
  selection.collapse(endContainer, endOffset)
  selection.modify('extend', 'forward', 'paragraphboundary')
  const following = selection.toString()
  restoreSelection(editor, range)
  return following === ''
}

/** Wraps the lines. `place` is where the content goes, at the end of a line. */
export const wrapLooseLines = (content: HTMLElement, place: Range): void => {
  const isIndented = endsIndentedLine(place)
  let loose: ChildNode[] = []
  const wrapLoose = () => {
    const hasBreak = loose.some(
      node => node instanceof Element && (node.localName === 'br' || node.querySelector('br')),
    )
    const [first] = loose
    // Only text joins the line: a picture would begin a line of its own.
    const joinsLine = isIndented && loose.some(({ textContent }) => textContent?.trim())
    if (first && (hasBreak || joinsLine)) {
      const lines = document.createElement('div')
      first.before(lines)
      lines.append(...loose)
    }
    loose = []
  }
  for (const node of [...content.childNodes])
    if (node instanceof Element && node.matches(NO_LOOSE_LINE)) wrapLoose()
    else loose.push(node)
  wrapLoose()
}

/** Makes an empty line of a newline at the end, which a last `br` does not show. */
export const endWithEmptyLine = (content: HTMLElement): void => {
  const last = content.lastChild
  if (!(last instanceof HTMLBRElement)) return
  const line = document.createElement('div')
  last.replaceWith(line)
  line.append(last)
  // The `br` before it would now end its line, and no longer show an empty one.
  if (line.previousSibling instanceof HTMLBRElement) line.before(document.createElement('br'))
}
