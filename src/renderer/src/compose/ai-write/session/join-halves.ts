// Closes the cuts that the assistant makes in the user's text: in the paragraph where its panel stands, and around what
// an answer would replace. Afterwards not only the HTML but also the nodes are those of before, because the browser's
// undo knows a text by its node.

import { removeAttribute, removeElement, selectAll } from '#renderer/core/html/dom-access.ts'
import { AI_WRITE_ANCHOR_SELECTOR, AI_WRITE_PREVIEW_SELECTOR, AI_WRITE_REPLACED_SELECTOR } from '../marks.ts'

export const SPLIT_HEAD = 'data-ai-edit-split-head'
export const SPLIT_BEFORE = 'data-ai-edit-split-before'
export const SPLIT_AFTER = 'data-ai-edit-split-after'
/** Holds how many nested elements were cut at the start and at the end of this one. */
const CUTS = 'data-ai-edit-cuts'

type Cuts = Readonly<{ start: number; end: number }>

const NO_TEXT = 'img, hr, table, input, video, audio, svg, canvas'
const OF_ASSISTANT = `${AI_WRITE_ANCHOR_SELECTOR}, ${AI_WRITE_PREVIEW_SELECTOR}`

export const isOfAssistant = (node: Node): boolean => node instanceof Element && node.matches(OF_ASSISTANT)

/** Whether there is text or a picture. Line breaks don't count. */
export const hasVisibleContent = (node: Element | DocumentFragment): boolean =>
  Boolean(node.textContent?.trim()) || node.querySelector(NO_TEXT) !== null

/**
 * Whether an answer has set some of the user's text aside, or the panel divides it. The browser's undo would spoil such
 * a text.
 */
export const isTextDisplaced = (editor: Element): boolean =>
  editor.querySelector(AI_WRITE_REPLACED_SELECTOR) !== null ||
  [...editor.querySelectorAll(`[${SPLIT_AFTER}]`)].some(hasVisibleContent)

export const writeCuts = (element: Element, { start, end }: Cuts): void =>
  element.setAttribute(CUTS, `${start} ${end}`)

export const readCuts = (element: Element): Cuts => {
  const [start = 0, end = 0] = (element.getAttribute(CUTS) ?? '').split(' ').map(Number)
  return { start, end }
}

/** Counts the elements below `ancestor` that a cut at a place in `node` divides. */
export const countCutElements = (node: Node, ancestor: Node): number => {
  let count = 0
  for (let cut: Node | null = node; cut && cut !== ancestor; cut = cut.parentNode)
    if (cut instanceof Element) count++
  return count
}

/** Joins two pieces to one node again, and their inner pieces too. The `kept` one was there before the cut. */
export const closeCut = (
  first: Node | null | undefined,
  second: Node | null | undefined,
  depth: number,
  kept: 'first' | 'second',
): void => {
  const gone = kept === 'first' ? second : first
  if (first instanceof Text && second instanceof Text) {
    if (kept === 'first') first.appendData(second.data)
    else second.insertData(0, first.data)
    gone?.parentNode?.removeChild(gone)
  } else if (
    depth > 0 &&
    first instanceof Element &&
    second instanceof Element &&
    isSameShell(first, second)
  ) {
    const { lastChild } = first
    const { firstChild } = second
    if (kept === 'first') first.append(...second.childNodes)
    else second.prepend(...first.childNodes)
    gone?.parentNode?.removeChild(gone)
    closeCut(lastChild, firstChild, depth - 1, kept)
  }
}

/** Removes the empty elements that a cut at the very edge of an element has left. */
export const dropEmptyPieces = (
  piece: Node | null | undefined,
  depth: number,
  edge: 'firstChild' | 'lastChild',
): void => {
  if (piece instanceof Element && depth > 0) dropEmptyPieces(piece[edge], depth - 1, edge)
  const isEmpty = piece instanceof Element ? depth > 0 && isHollow(piece) : piece?.nodeValue === ''
  if (isEmpty) piece?.parentNode?.removeChild(piece)
}

/**
 * Joins the halves of the paragraph in which the panel stands. Accepted text between them keeps them apart, or it would
 * end up behind both.
 */
export const joinHalves = (root: Element): void => {
  const after = root.querySelector(`[${SPLIT_AFTER}="true"]`)
  // Enter in a half copies its marks, so the nearest halves count.
  const before =
    after &&
    [...root.querySelectorAll(`[${SPLIT_BEFORE}="true"]`)].findLast(
      half => half.compareDocumentPosition(after) & Node.DOCUMENT_POSITION_FOLLOWING,
    )
  const cuts = after ? readCuts(after).start : 0
  for (const name of [SPLIT_BEFORE, SPLIT_AFTER]) {
    for (const half of root.querySelectorAll(`[${name}]`)) {
      half.removeAttribute(name)
      half.removeAttribute(CUTS)
    }
  }
  if (before && after) joinBlock(before, after, cuts)
}

/**
 * Removes the marks from what was copied beside an open panel. With them it would disappear when the next panel closes.
 */
export const removeAiWriteMarks = (content: Element): void => {
  selectAll(content, AI_WRITE_ANCHOR_SELECTOR).forEach(removeElement)
  const marks = [
    [AI_WRITE_PREVIEW_SELECTOR, ['id', 'style', 'dir']],
    [`[${SPLIT_BEFORE}], [${SPLIT_AFTER}]`, [SPLIT_BEFORE, SPLIT_AFTER, CUTS]],
  ] as const
  for (const [selector, names] of marks)
    for (const element of selectAll(content, selector))
      for (const name of names) removeAttribute(element, name)
}

const joinBlock = (before: Element, after: Element, cuts: number): void => {
  const isDivided = hasTextBetween(before, after)
  if (isDivided && hasVisibleContent(after)) {
    if (!isHollow(before)) {
      dropEmptyPieces(before.lastChild, cuts, 'lastChild')
      dropEmptyPieces(after.firstChild, cuts, 'firstChild')
      for (const { name, value } of before.attributes) if (name !== 'id') after.setAttribute(name, value)
      return
    }
    after.before(before)
  }
  const { lastChild } = before
  const { firstChild } = after
  before.append(...after.childNodes)
  after.remove()
  closeCut(lastChild, firstChild, cuts, 'first')
  // The accepted text replaces an empty line.
  if (isDivided && !hasVisibleContent(before)) before.remove()
}

const hasTextBetween = (before: Element, after: Element): boolean => {
  for (let node = before.nextSibling; node !== after; node = node.nextSibling) {
    if (!node) return true
    const isText = node instanceof Element ? !isOfAssistant(node) : node instanceof Text && node.data.trim()
    if (isText) return true
  }
  return false
}

const isHollow = (element: Element): boolean =>
  element.textContent === '' && element.querySelector(`br, ${NO_TEXT}`) === null

export const isSameShell = (one: Element, other: Element): boolean =>
  one.cloneNode(false).isEqualNode(other.cloneNode(false))
