// Finds the "@name" at the caret, for which the body offers people to mention.

export type BodyMentionTrigger = Readonly<{
  node: Text
  /** The place of the at sign in the node's text. */
  start: number
  /** The place behind the query, which may run on past the caret. */
  end: number
  query: string
}>

export const MAX_QUERY_LEN = 40

const WHITESPACE = /\s/

export const findBodyMentionTrigger = (
  root: Node | null | undefined,
  selection: Selection | null | undefined,
): BodyMentionTrigger | null => {
  if (!root || !selection?.rangeCount || !selection.isCollapsed) return null
  const { focusNode: node, focusOffset: caret } = selection
  if (!(node instanceof Text) || !root.contains(node) || caret === 0) return null
  if (root.contains(node.parentElement?.closest('a') ?? null)) return null

  const start = node.data.lastIndexOf('@', caret - 1)
  const beginsWord = start === 0 || WHITESPACE.test(node.data.charAt(start - 1))
  if (!beginsWord) return null
  const [query = ''] = node.data.slice(start + 1).split(/[\s@]/, 1)
  const end = start + 1 + query.length
  return caret <= end && query.length <= MAX_QUERY_LEN ? { node, start, end, query } : null
}

/** A range over the at sign and the query, as far as the text still reaches. */
export const mentionTriggerRange = ({ node, start, end }: BodyMentionTrigger): Range => {
  const range = node.ownerDocument.createRange()
  range.setStart(node, Math.min(start, node.length))
  range.setEnd(node, Math.min(Math.max(start, end), node.length))
  return range
}
