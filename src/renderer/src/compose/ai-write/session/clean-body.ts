// Removes the assistant's marks from an editor, or from a copy of it, when an answer is accepted, discarded or left
// out.

import { parseCanonicalTemplate } from '#renderer/core/html/editor-html.ts'
import { removeForGood } from '../../editor/removed-nodes.ts'
import {
  AI_WRITE_ANCHOR_SELECTOR,
  AI_WRITE_GENERATED_SELECTOR,
  AI_WRITE_LINE_CONTENT_SELECTOR,
  AI_WRITE_PLACEHOLDER_SELECTOR,
  AI_WRITE_REPLACED_SELECTOR,
} from '../marks.ts'
import { flattenGeneratedForInlineFlow } from './inline-flow.ts'
import {
  closeCut,
  dropEmptyPieces,
  hasVisibleContent,
  isOfAssistant,
  joinHalves,
  readCuts,
  SPLIT_AFTER,
  SPLIT_BEFORE,
} from './join-halves.ts'
import type { AiWriteMarkedRange, AiWritePreview } from './session-state.ts'

/** Searches only this editor, since a window can hold two composers. */
export const findPreviewElement = (editor: Element, id: string | null | undefined): Element | null =>
  id ? editor.querySelector(`[id="${CSS.escape(id)}"]`) : null

/** Makes the answer ordinary text and returns its HTML. The text that it replaces is removed. */
export const acceptPreview = (editor: Element, preview: AiWritePreview | null): string | null => {
  const generated = findPreviewElement(editor, preview?.generatedContainerId)
  const replaced = findPreviewElement(editor, preview?.originalContainerId)
  if (generated) dropShells(generated, replaced, editor)
  flattenGeneratedForInlineFlow(generated, replaced)
  const html = generated?.innerHTML ?? null
  if (generated) unwrapAnswer(generated)
  editor.querySelectorAll(AI_WRITE_REPLACED_SELECTOR).forEach(removeForGood)
  for (const other of editor.querySelectorAll(AI_WRITE_GENERATED_SELECTOR)) {
    flattenGeneratedForInlineFlow(other)
    unwrapAnswer(other)
  }
  removeAll(editor, AI_WRITE_PLACEHOLDER_SELECTOR)
  return html
}

export const discardPreview = (root: Element): void => {
  removeAll(root, AI_WRITE_GENERATED_SELECTOR)
  for (const replaced of root.querySelectorAll(AI_WRITE_REPLACED_SELECTOR)) restoreReplaced(replaced)
  removeAll(root, AI_WRITE_PLACEHOLDER_SELECTOR)
}

/** Removes the panel's place. The paragraph that was divided for it is whole again. */
export const removeAnchor = (root: Element): void => {
  joinHalves(root)
  for (const anchor of root.querySelectorAll(AI_WRITE_ANCHOR_SELECTOR)) {
    const { previousSibling, nextSibling } = anchor
    anchor.remove()
    closeCut(previousSibling, nextSibling, 0, 'first')
  }
}

/** The HTML of the body without the panel, and without what is only proposed. */
export const serializeCleanBody = (editor: HTMLElement, selection?: AiWriteMarkedRange): string => {
  // The pictures of a copy in a document that is not shown load nothing.
  const copy = document.implementation.createHTMLDocument('').importNode(editor, true)
  if (selection) markRange(selection, editor, copy)
  discardPreview(copy)
  removeAnchor(copy)
  return copy.innerHTML
}

/** The text of a body, to compare two bodies whatever their markup. */
export const aiWriteBodyTextKey = (html: string): string => {
  const { content } = parseCanonicalTemplate(html, document)
  for (const element of content.querySelectorAll('style, script, title')) element.remove()
  for (const element of content.querySelectorAll(AI_WRITE_LINE_CONTENT_SELECTOR)) {
    element.before(' ')
    element.after(' ')
  }
  return (content.textContent ?? '').replace(/\s+/g, ' ').trim()
}

/** Removes empty elements beside the answer, which a cut at the edge of a bold word or a link leaves. */
const dropShells = (generated: Element, replaced: Element | null, editor: Element): void => {
  const isInHalf = generated.parentElement?.hasAttribute(SPLIT_BEFORE)
  const half = isInHalf ? editor.querySelector(`[${SPLIT_AFTER}="true"]`) : null
  const { start, end } = readCuts(replaced ?? half ?? generated)
  dropEmptyPieces((replaced ?? generated).previousSibling, start, 'lastChild')
  if (half) dropEmptyPieces(half.firstChild, start, 'firstChild')
  else dropEmptyPieces(generated.nextSibling, end, 'firstChild')
}

const removeAll = (root: Element, selector: string): void => {
  for (const element of root.querySelectorAll(selector)) element.remove()
}

const unwrap = (element: Element): void => element.replaceWith(...element.childNodes)

/** Makes the answer ordinary text. On an empty line it replaces the line's break. */
const unwrapAnswer = (generated: Element): void => {
  const others = [...(generated.parentNode?.childNodes ?? [])].filter(
    node => !isOfAssistant(node) && !(node instanceof Text && !node.data.trim()),
  )
  const [only] = others
  if (others.length === 1 && only instanceof HTMLBRElement && hasVisibleContent(generated)) only.remove()
  unwrap(generated)
}

const restoreReplaced = (replaced: Element): void => {
  const { start, end } = readCuts(replaced)
  const { previousSibling, nextSibling, lastChild } = replaced
  unwrap(replaced)
  closeCut(lastChild, nextSibling, end, 'second')
  closeCut(previousSibling, previousSibling?.nextSibling, start, 'first')
}

const markRange = (
  { range, startMarker, endMarker }: AiWriteMarkedRange,
  editor: HTMLElement,
  copy: HTMLElement,
): void => {
  const { startContainer, startOffset, endContainer, endOffset } = range
  if (range.collapsed || !editor.contains(startContainer) || !editor.contains(endContainer))
    throw new Error('AI Write selection range is no longer in the editor')
  const place = copy.ownerDocument.createRange()
  const insertAt = (container: Node, offset: number, marker: string) => {
    place.setStart(findCopy(container, editor, copy), offset)
    place.collapse(true)
    place.insertNode(copy.ownerDocument.createComment(marker))
  }
  // The end comes first, because a marker at the start would move it.
  insertAt(endContainer, endOffset, endMarker)
  insertAt(startContainer, startOffset, startMarker)
}

const findCopy = (node: Node, editor: Node, copy: Node): Node => {
  const parent = node === editor ? null : node.parentNode
  if (!parent) return copy
  const index = [...parent.childNodes].indexOf(node as ChildNode)
  return findCopy(parent, editor, copy).childNodes[index] ?? copy
}
