// Counts and removes the empty lines between the user's text, the signature and the quote.

import { parseCanonicalInert } from '#renderer/core/html/canonical-parse.ts'

export const EMPTY_LINE = '<div><br></div>'

/**
 * Blank text between the lines belongs to the tail but is not counted.
 */
export const endsWithEmptyLines = (body: string, count: number): boolean =>
  listEmptyTail(parseCanonicalInert(body)).filter(isEmptyLine).length >= count

export const trimTrailingEmptyLines = (body: string): string => {
  const root = parseCanonicalInert(body)
  const tail = listEmptyTail(root)
  for (const node of tail) node.remove()
  // Without a tail the body comes back as it was given, not as the parser would write it.
  return tail.length > 0 ? root.innerHTML : body
}

const listEmptyTail = (root: Element): ChildNode[] => {
  const nodes = [...root.childNodes]
  // If nothing but empty lines exists, the index is -1 and the slice starts at 0, so all nodes are
  // taken.
  return nodes.slice(nodes.findLastIndex(node => !isBlankText(node) && !isEmptyLine(node)) + 1)
}

const isBlankText = (node: Node): boolean => node instanceof Text && node.data.trim() === ''

const isEmptyLine = (node: Node): boolean => {
  if (!(node instanceof HTMLDivElement)) return false
  const content = [...node.childNodes].filter(child => !isBlankText(child))
  // A `div` without content counts too, but one with two breaks does not.
  return content.length <= 1 && content.every(child => child instanceof HTMLBRElement)
}
