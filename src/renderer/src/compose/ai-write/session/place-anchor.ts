// Inserts the element that holds the assistant's panel, at the place where the user asked for help.

import type { Logger } from '#renderer/core/logger.ts'
import { elementAt } from '../../editor/element-at.ts'
import { AI_WRITE_BLOCK_CONTENT_SELECTOR, AI_WRITE_LINE_CONTENT_SELECTOR } from '../marks.ts'
import { countCutElements, SPLIT_AFTER, SPLIT_BEFORE, SPLIT_HEAD, writeCuts } from './join-halves.ts'
import { widenToBlock } from './replaced-text.ts'
import type { AiWritePlacement, AiWriteSplit } from './session-state.ts'

export type PlacedAnchor = Readonly<{
  anchor: HTMLElement
  split: AiWriteSplit | null
  placement: AiWritePlacement
}>

const LIST = 'ul, ol, dl'
/** Elements that fall apart when they are divided, or when a panel stands beside them. */
const CELLS_AND_ITEMS = 'li, dt, dd, td, th, tr, thead, tbody, tfoot, table, ul, ol, dl'
/** Elements in which a panel does not show, or only at a strange place. */
const HOLDS_NO_PANEL = 'br, img, hr, table, thead, tbody, tfoot, tr, colgroup, ul, ol, dl'

/** Inserts the panel at the end of the range. A caret divides its paragraph; a selection keeps its last line whole. */
export const insertAnchorAtRange = (
  range: Range,
  editor: HTMLElement,
  hasSelection: boolean,
  log: Logger,
): PlacedAnchor => {
  const place = findPlace(hasSelection ? widenToBlock(range, editor) : range)
  const { startContainer: node } = place
  const anchor = createAnchor('div')
  const split = hasSelection ? null : splitBlock(place, anchor, editor)
  if (split) return { anchor, split, placement: 'split' }
  if (hasSelection && insertAfterLine(place, anchor, editor)) return { anchor, split, placement: 'block-end' }
  if (elementAt(node)?.matches(HOLDS_NO_PANEL)) {
    const placement = insertAnchorNear(node, anchor, editor)
    const isAtEnd = placement === 'bottom-fallback'
    log.warn(`insertNode failed, ${isAtEnd ? 'appended at editor end' : 'inserted near selection'}`)
    return { anchor, split, placement }
  }
  // A paragraph cannot hold a `div`: when the HTML is parsed again, as after a look at another message, the paragraph
  // would end there.
  const inLine = elementAt(node)?.closest('p') ? createAnchor('span') : anchor
  place.insertNode(inLine)
  // At the end of a text, the insertion leaves an empty one, and a panel that was moved would not find back to its
  // place.
  if (inLine.nextSibling?.nodeValue === '') inLine.nextSibling.remove()
  return { anchor: inLine, split, placement: 'range' }
}

export const insertAnchorAtTop = (editor: HTMLElement): PlacedAnchor => {
  const anchor = createAnchor('div')
  editor.insertBefore(anchor, editor.firstElementChild)
  return { anchor, split: null, placement: 'editor-top' }
}

const createAnchor = (tag: 'div' | 'span'): HTMLElement => {
  const anchor = document.createElement(tag)
  anchor.contentEditable = 'false'
  anchor.dataset.aiEditAnchor = 'true'
  anchor.className = 'ai-edit-inline-anchor'
  return anchor
}

const findPlace = (range: Range): Range => {
  const place = range.cloneRange()
  place.collapse(false)
  const { startContainer: node } = place
  if (node instanceof Element && node.matches('br, img, hr')) place.setStartBefore(node)
  place.collapse(true)
  return place
}

const splitBlock = (place: Range, anchor: HTMLElement, editor: HTMLElement): AiWriteSplit | null => {
  const { startContainer: node } = place
  const block = findBlockAncestor(node)
  if (!block || block === editor || block.matches(CELLS_AND_ITEMS) || isInsideList(block, editor)) return null
  const afterEl = document.createElement(block.localName)
  const style = block.getAttribute('style')
  if (style) afterEl.setAttribute('style', style)
  writeCuts(afterEl, { start: countCutElements(node, block), end: 0 })

  const tail = place.cloneRange()
  tail.setEnd(block, block.childNodes.length)
  afterEl.append(tail.extractContents())
  if (!afterEl.hasChildNodes()) afterEl.append(document.createElement('br'))
  block.after(anchor, afterEl)
  anchor.setAttribute(SPLIT_HEAD, 'true')
  block.setAttribute(SPLIT_BEFORE, 'true')
  afterEl.setAttribute(SPLIT_AFTER, 'true')
  return { beforeEl: block, afterEl }
}

/**
 * Inserts the panel below the line. False when the place lies in no line of text, such as between the rows of a table.
 */
const insertAfterLine = (place: Range, anchor: HTMLElement, editor: HTMLElement): boolean => {
  const { startContainer: node, startOffset } = place
  const container = findBlockAncestor(node)
  if (!container || !editor.contains(container) || container.matches(HOLDS_NO_PANEL)) return false
  const isLeaf =
    container !== editor &&
    !container.matches(CELLS_AND_ITEMS) &&
    (container.matches('p, h1, h2, h3, h4, h5, h6') ||
      container.querySelector(AI_WRITE_LINE_CONTENT_SELECTOR) === null)
  if (isLeaf) {
    container.after(anchor)
    return true
  }
  let last: Node | null = node === container ? (container.childNodes[startOffset - 1] ?? null) : node
  if (node === container && last && isOrWrapsTable(last)) return false
  while (last && last.parentNode !== container) last = last.parentNode
  if (!last) return false
  if (!endsLine(last)) {
    while (last.nextSibling && !endsLine(last.nextSibling)) last = last.nextSibling
    if (last.nextSibling?.nodeName === 'BR') last = last.nextSibling
  }
  container.insertBefore(anchor, last.nextSibling)
  return true
}

/** Inserts the panel after the nearest element that may have one beside it. */
const insertAnchorNear = (node: Node, anchor: HTMLElement, editor: HTMLElement): AiWritePlacement => {
  let near = node
  while (near !== editor && near.parentElement !== editor && near.parentElement?.matches(HOLDS_NO_PANEL))
    near = near.parentElement
  if (near === editor) editor.append(anchor)
  else near.parentNode?.insertBefore(anchor, near.nextSibling)
  return editor.lastElementChild === anchor ? 'bottom-fallback' : 'nearby-fallback'
}

/** The block around a node, or the editor itself for a text that lies in none. */
const findBlockAncestor = (node: Node): Element | null =>
  elementAt(node)?.closest(AI_WRITE_BLOCK_CONTENT_SELECTOR) ?? null

const isInsideList = (block: Element, editor: HTMLElement): boolean => {
  const list = block.closest(LIST)
  return list !== null && editor.contains(list)
}

const isOrWrapsTable = (node: Node): boolean =>
  node instanceof Element && (node.matches('table') || node.querySelector('table') !== null)

const endsLine = (node: Node): boolean =>
  node instanceof Element && node.matches(AI_WRITE_LINE_CONTENT_SELECTOR)
