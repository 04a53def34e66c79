// Measures where a selection stands in the window. The browser itself measures every text in a range, and looks through
// all elements around it each time, which takes seconds in a long thread.

/** Like `range.getBoundingClientRect()`, but each element that lies wholly in the range is measured as one. */
export const measureRange = (range: Range): DOMRect => {
  const rects = listOuterParts(range)
    .map(part => part.getBoundingClientRect())
    .filter(({ height }) => height > 0)
  if (rects.length === 0) return range.getBoundingClientRect()
  const left = Math.min(...rects.map(rect => rect.left))
  const top = Math.min(...rects.map(rect => rect.top))
  const right = Math.max(...rects.map(rect => rect.right))
  const bottom = Math.max(...rects.map(rect => rect.bottom))
  return new DOMRect(left, top, right - left, bottom - top)
}

const listOuterParts = (range: Range): readonly (Element | Range)[] => {
  const { startContainer, startOffset, endContainer, endOffset } = range
  const parts: (Element | Range)[] = []
  const end = endContainer.childNodes[endOffset] ?? findFollowing(endContainer)
  let node: Node | null =
    startContainer instanceof Text
      ? startContainer
      : (startContainer.childNodes[startOffset] ?? findFollowing(startContainer))
  while (node && node !== end) {
    if (node instanceof Text) {
      const text = document.createRange()
      text.setStart(node, node === startContainer ? startOffset : 0)
      text.setEnd(node, node === endContainer ? endOffset : node.length)
      if (!text.collapsed) parts.push(text)
    } else if (!node.contains(endContainer)) {
      if (node instanceof Element) parts.push(node)
    } else if (node.firstChild) {
      node = node.firstChild
      continue
    }
    node = findFollowing(node)
  }
  return parts
}

/** The next node that does not lie in this one. */
const findFollowing = (node: Node): Node | null => {
  let last: Node | null = node
  while (last && !last.nextSibling) last = last.parentNode
  return last?.nextSibling ?? null
}
