// Stores a range of the editor as plain data, so that it can be found again after the body was rebuilt from the same
// HTML. The text of the assistant's panel does not count.

import { getChildren, getParentElement, listTextNodes } from '#renderer/core/html/dom-access.ts'
import { isInsideAiWriteAnchor } from '../ai-write/marks.ts'
import { elementAt } from './element-at.ts'

export type EditorPoint = Readonly<{
  /** The index of the child element to take at each level, from the editor down. */
  path: readonly number[]
  /** Counts the characters of that element's text. */
  offset: number
}>

export type SerializedEditorRange = Readonly<{ start: EditorPoint; end: EditorPoint }>

type Boundary = Readonly<{ node: Node; offset: number }>

/** Null for a range outside the editor or inside the assistant's panel. */
export const serializeEditorRange = (range: Range, editor: Element): SerializedEditorRange | null => {
  const start = toPoint({ node: range.startContainer, offset: range.startOffset }, editor)
  const end = toPoint({ node: range.endContainer, offset: range.endOffset }, editor)
  return start && end && { start, end }
}

/** Null for a range that no longer holds any text. */
export const deserializeEditorRange = (
  { start, end }: SerializedEditorRange,
  editor: Element,
): Range | null => {
  const range = deserializeEditorCaret(start, editor)
  const boundary = _boundaryFromPoint(end, editor)
  if (!range || !boundary) return null
  range.setEnd(boundary.node, boundary.offset)
  return range.collapsed ? null : range
}

export const deserializeEditorCaret = (point: EditorPoint, editor: Element): Range | null => {
  const boundary = _boundaryFromPoint(point, editor)
  if (!boundary) return null
  const range = new Range()
  range.setStart(boundary.node, boundary.offset)
  return range
}

const toPoint = ({ node, offset }: Boundary, editor: Element): EditorPoint | null => {
  const element = elementAt(node)
  const path = element && !isInsideAiWriteAnchor(element) ? _elementPath(element, editor) : null
  if (!element || !path) return null

  const texts = _textNodes(element)
  if (node === element) {
    const next = element.childNodes[offset]
    const isBefore = (text: Text) =>
      !next || Boolean(text.compareDocumentPosition(next) & Node.DOCUMENT_POSITION_FOLLOWING)
    return { path, offset: countCharacters(texts.filter(isBefore)) }
  }
  const index = node instanceof Text ? texts.indexOf(node) : -1
  return index < 0 ? null : { path, offset: countCharacters(texts.slice(0, index)) + offset }
}

/** Finds the place of a point. On the border of two texts it is the end of the first. */
const _boundaryFromPoint = ({ path, offset }: EditorPoint, editor: Element): Boundary | null => {
  let element: Element | undefined = editor
  for (const index of path) element = element && getChildren(element)[index]
  if (!element) return null

  const texts = _textNodes(element)
  if (texts.length === 0) return offset === 0 ? { node: element, offset } : null
  let remaining = offset
  for (const node of texts) {
    if (remaining <= node.length) return { node, offset: remaining }
    remaining -= node.length
  }
  return null
}

/** Null for an element outside the editor. */
const _elementPath = (element: Element, editor: Element): number[] | null => {
  if (element === editor) return []
  const parent = getParentElement(element)
  const path = parent && _elementPath(parent, editor)
  return path && [...path, getChildren(parent).indexOf(element)]
}

const _textNodes = (element: Element): Text[] =>
  listTextNodes(element).filter(text => !isInsideAiWriteAnchor(text))

const countCharacters = (texts: readonly Text[]): number =>
  texts.reduce((count, { length }) => count + length, 0)
