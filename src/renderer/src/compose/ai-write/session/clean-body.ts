// What becomes of the assistant's traces in an editor, or in a copy of it.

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
  isOfAssistant,
  joinHalves,
  readCuts,
  SPLIT_AFTER,
  SPLIT_BEFORE,
  showsSomething,
} from './join-halves.ts'
import type { AiWriteMarkedRange, AiWritePreview } from './session-state.ts'

/** In this editor: a window can hold two composers. */
export const findPreviewElement = (editor: Element, id: string | null | undefined): Element | null =>
  id ? editor.querySelector(`[id="${CSS.escape(id)}"]`) : null

/** Makes the answer ordinary text and tells its HTML. What it replaces is gone. */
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

/** The paragraph that made room for the panel is whole again. */
export const removeAnchor = (root: Element): void => {
  joinHalves(root)
  for (const anchor of root.querySelectorAll(AI_WRITE_ANCHOR_SELECTOR)) {
    const { previousSibling, nextSibling } = anchor
    anchor.remove()
    closeCut(previousSibling, nextSibling, 0, 'first')
  }
}

/** The body as a discard would leave it. */
export const serializeCleanBody = (editor: HTMLElement, selection?: AiWriteMarkedRange): string => {
  // In a document of its own the copies of the pictures load nothing.
  const copy = document.implementation.createHTMLDocument('').importNode(editor, true)
  if (selection) markRange(selection, editor, copy)
  discardPreview(copy)
  removeAnchor(copy)
  return copy.innerHTML
}

/** Equal for two bodies that read the same, whatever their markup. */
export const aiWriteBodyTextKey = (html: string): string => {
  const { content } = parseCanonicalTemplate(html, document)
  for (const element of content.querySelectorAll('style, script, title')) element.remove()
  for (const element of content.querySelectorAll(AI_WRITE_LINE_CONTENT_SELECTOR)) {
    element.before(' ')
    element.after(' ')
  }
  return (content.textContent ?? '').replace(/\s+/g, ' ').trim()
}

/** What a cut at the edge of a bold word or a link has left of that beside the answer. */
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

/** On an empty line it takes the place of the line's break. */
const unwrapAnswer = (generated: Element): void => {
  const others = [...(generated.parentNode?.childNodes ?? [])].filter(
    node => !isOfAssistant(node) && !(node instanceof Text && !node.data.trim()),
  )
  const [only] = others
  if (others.length === 1 && only instanceof HTMLBRElement && showsSomething(generated)) only.remove()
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
  // From the end, so that the start is still where it was.
  insertAt(endContainer, endOffset, endMarker)
  insertAt(startContainer, startOffset, startMarker)
}

const findCopy = (node: Node, editor: Node, copy: Node): Node => {
  const parent = node === editor ? null : node.parentNode
  if (!parent) return copy
  const index = [...parent.childNodes].indexOf(node as ChildNode)
  return findCopy(parent, editor, copy).childNodes[index] ?? copy
}
