// Reads the draft in the composer in the form in which the assistant gets it, with the selection.

import { releaseWrittenLines } from '../../signatures/signature-placement.ts'
import { useSignatures } from '../../store/signature-store.ts'
import type { PanelContext } from '../panel/panel-context.ts'
import type { AiWriteAttachmentSource } from '../panel-contract.ts'
import { aiWriteBodyTextKey } from '../session/clean-body.ts'
import { readCuts, SPLIT_BEFORE } from '../session/join-halves.ts'
import type { AiWriteSession } from '../session/session-state.ts'
import { countCodePoints } from './code-points.ts'
import type { BuiltSnapshot } from './contract.ts'
import { buildEditorSnapshot, type SnapshotInput } from './editor-snapshot.ts'
import { stripMarkedSignatures } from './signature-blocks.ts'

type MarkedBody = Pick<SnapshotInput, 'bodyHtml' | 'selectionText' | 'selectionStart' | 'selectionEnd'>

/** Throws when the selection is no longer in the text. */
export const readDraft = ({ inputs }: PanelContext, textBeforeCursor: string | null): BuiltSnapshot => {
  const { session, emailContext, attachmentContextSources } = inputs
  const { subject, to, cc, bcc } = emailContext
  const body = readBody(session)
  return buildEditorSnapshot({
    ...body,
    cursorOffset: session.hasTextSelection ? undefined : findPanel(session, body.bodyHtml),
    subject,
    to,
    cc,
    bcc,
    textBeforeCursor,
    attachmentKeys: attachmentContextSources.map(identifyFile).sort(),
  })
}

/**
 * The body with the user's words outside the signature. Text that the user types right above or below the signature
 * lands in its block.
 */
export const readWholeBody = ({ serializeBody, hasTextSelection }: AiWriteSession): string => {
  const html = serializeBody()
  // The offsets of a selection count in the text as it stands, so nothing may be moved.
  if (hasTextSelection) return html
  const released = releaseWrittenLines(
    html,
    useSignatures().signatures.map(({ content }) => content),
  )
  return readOwnText(released) === readOwnText(html) ? html : released
}

const readOwnText = (html: string): string => aiWriteBodyTextKey(stripMarkedSignatures(html))

/**
 * Identifies a file by what a save does not change: the server gives the files of a draft new names, and an order of
 * its own.
 */
const identifyFile = (file: AiWriteAttachmentSource): string => {
  const { id, status, storage_url, orvisto_file_id, orvisto_path } = file
  return JSON.stringify([id, status, storage_url, orvisto_file_id, orvisto_path])
}

const readBody = (session: AiWriteSession): MarkedBody => {
  const { savedRange, hasTextSelection, serializeBody } = session
  const range = hasTextSelection && savedRange ? endInParagraph(savedRange) : null
  if (!range || range.collapsed) return { bodyHtml: readWholeBody(session) }
  const [startMarker, endMarker] = [createMarker('start'), createMarker('end')]
  const html = serializeBody({ range, startMarker, endMarker })
  const [before, rest] = cutAt(html, startMarker)
  const [selectionText, after] = cutAt(rest, endMarker)
  const bodyHtml = before + selectionText + after
  if (!selectionText) return { bodyHtml }
  const selectionStart = countCodePoints(before)
  return {
    bodyHtml,
    selectionText,
    selectionStart,
    selectionEnd: selectionStart + countCodePoints(selectionText),
  }
}

/**
 * The offset of the panel in the body, in code points. The text before the panel does not tell on which line it stands:
 * a new text would continue the greeting above an empty line.
 */
const findPanel = ({ state, serializeBody }: AiWriteSession, bodyHtml: string): number | undefined => {
  if (state.kind === 'closed') return undefined
  const { anchor, split } = state
  const range = document.createRange()
  range.selectNode(anchor)
  let half = anchor.previousElementSibling
  if (split && half?.hasAttribute(SPLIT_BEFORE)) {
    for (let depth = readCuts(split.afterEl).start; depth > 0; depth--) {
      const lastChild: Node | null = half.lastChild
      // The user may have written on in that place.
      if (!(lastChild instanceof Element) || lastChild.matches('br, img')) break
      half = lastChild
    }
    range.setStart(half, half.childNodes.length)
  }
  const [startMarker, endMarker] = [createMarker('start'), createMarker('end')]
  const [before, rest] = cutAt(serializeBody({ range, startMarker, endMarker }), startMarker)
  // The bodies differ when words below the signature were taken out of it. The offset is then unknown.
  return before + cutAt(rest, endMarker).join('') === bodyHtml ? countCodePoints(before) : undefined
}

const createMarker = (place: 'start' | 'end'): string => `ai-selection-${place}-${crypto.randomUUID()}`

const cutAt = (html: string, marker: string): [before: string, after: string] => {
  const comment = `<!--${marker}-->`
  const at = html.indexOf(comment)
  if (at === -1) throw new Error('AI Write V2 selection position unavailable')
  return [html.slice(0, at), html.slice(at + comment.length)]
}

/** Ends a selection in its last paragraph if it was dragged to the start of the next one. */
const endInParagraph = (selection: Range): Range => {
  const range = selection.cloneRange()
  const { endContainer, endOffset } = range
  let last =
    endOffset === 0 && endContainer instanceof Element && endContainer.matches('p, div')
      ? endContainer.previousSibling
      : endContainer.childNodes[endOffset - 1]
  while (last && isBlank(last)) last = last.previousSibling
  if (!(last instanceof Element) || !last.matches('p, div')) return range
  if (range.isPointInRange(last, last.childNodes.length)) range.setEnd(last, last.childNodes.length)
  return range
}

const isBlank = (node: Node): boolean =>
  node instanceof Comment || node instanceof HTMLBRElement || (node instanceof Text && !node.data.trim())
