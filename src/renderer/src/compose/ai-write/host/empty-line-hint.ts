// Finds out whether the caret stands on an empty line, where a hint offers the assistant. Every key press asks, so
// nothing reads more than that line.

import { elementAt } from '../../editor/element-at.ts'

/**
 * The place of the hint in pixels, from the corner of all that the scroll container holds. Only one of the sides is
 * set.
 */
export type EmptyLineHint = Readonly<
  { top: number } & ({ dir: 'ltr'; left: number; right: null } | { dir: 'rtl'; left: null; right: number })
>

const LINE_BLOCKS = ['block', 'list-item']
/** Elements that fill a line. Cells of a table count too: there a space is a space. */
const NO_EMPTY_LINE = 'img, hr, table, td, th, input, video, audio, svg, [contenteditable="false"]'
const HAS_TEXT = /[^\s\u200b-\u200d\u2060]/

export const isOnEmptyLine = (caret: Range, editor: HTMLElement): boolean => {
  if (!caret.collapsed || !editor.contains(caret.startContainer)) return false
  let block = elementAt(caret.startContainer)
  while (block && block !== editor && !LINE_BLOCKS.includes(getComputedStyle(block).display))
    block = block.parentElement
  return block !== null && isLineEmpty(caret, block)
}

/** Whether the line of the caret is empty within this element. */
export const isLineEmpty = (caret: Range, block: Element): boolean =>
  isClear(caret, block, 'previousNode') && isClear(caret, block, 'nextNode')

export const placeHint = (caret: Range, area: HTMLElement): EmptyLineHint | null => {
  const element = elementAt(caret.startContainer)
  const line = element && measureLine(caret, element)
  if (!element || !line?.height) return null
  const frame = area.getBoundingClientRect()
  const top = line.top - frame.top + area.scrollTop
  return getComputedStyle(element).direction === 'rtl'
    ? { top, dir: 'rtl', left: null, right: frame.right - line.right - area.scrollLeft }
    : { top, dir: 'ltr', left: line.left - frame.left + area.scrollLeft, right: null }
}

/** Whether there is nothing from the caret to the next line break, or to the edge of the block. */
const isClear = (caret: Range, block: Element, way: 'previousNode' | 'nextNode'): boolean => {
  const { startContainer: container, startOffset } = caret
  const walker = document.createTreeWalker(block, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT)
  const isBackward = way === 'previousNode'
  let node: Node | null
  if (container instanceof Text) {
    const part = isBackward ? container.data.slice(0, startOffset) : container.data.slice(startOffset)
    if (HAS_TEXT.test(part)) return false
    walker.currentNode = container
    node = walker[way]()
  } else {
    const following = container.childNodes[startOffset]
    let last: Node = container
    while (last.lastChild) last = last.lastChild
    walker.currentNode = following ?? last
    const startsHere = isBackward ? !following && last !== container : following
    node = startsHere ? walker.currentNode : walker[way]()
  }
  for (; node; node = walker[way]()) {
    if (node instanceof HTMLBRElement || node === block) return true
    if (node instanceof Element ? node.matches(NO_EMPTY_LINE) : HAS_TEXT.test(node.nodeValue ?? ''))
      return false
  }
  return true
}

/** A caret at an element's border has no size of its own, but its line's break has one. */
const measureLine = (caret: Range, element: Element): DOMRect => {
  const { startContainer: container, startOffset } = caret
  const own = caret.getBoundingClientRect()
  if (own.height > 0) return own
  const beside = [container.childNodes[startOffset], container.childNodes[startOffset - 1]]
  const lineBreak = beside.find(node => node instanceof HTMLBRElement) as Element | undefined
  if (lineBreak) return lineBreak.getBoundingClientRect()
  const { left, top, width, height } = element.getBoundingClientRect()
  const style = getComputedStyle(element)
  const [start, above, end] = [style.paddingLeft, style.paddingTop, style.paddingRight].map(Number.parseFloat)
  return new DOMRect(left + (start ?? 0), top + (above ?? 0), width - (start ?? 0) - (end ?? 0), height)
}
