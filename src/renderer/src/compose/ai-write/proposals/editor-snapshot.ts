// Describes a draft to the assistant: its body cut into segments, and the selection and the caret as places in them.
// All are exact slices of the HTML source, so that whatever a proposal doesn't name stays exactly as it is.

import { angleAddressesIn } from '#shared/mail/addresses.ts'
import { splitAddressList } from '#shared/mail/recipients.ts'
import type { EditorAnchor, EditorHighlight, EditorSegment, EditorSelection } from '#shared/types/ai-write.ts'
import { computeEditorRevision } from '../editor-revision.ts'
import { codePointOffsetToIndex, countCodePoints } from './code-points.ts'
import {
  BODY_SEGMENT_ID,
  type BuiltSnapshot,
  CURSOR_ANCHOR_ID,
  QUOTE_SEGMENT_ID,
  SELECTION_ID,
  SIGNATURE_SEGMENT_ID,
  TAIL_SEGMENT_ID,
} from './contract.ts'
import { splitQuotedTail } from './quote-split.ts'
import { splitSignatureBlocks } from './signature-blocks.ts'

export type SnapshotInput = Readonly<{
  bodyHtml: string
  subject: string
  to: readonly string[]
  cc: readonly string[]
  bcc: readonly string[]
  /** The selected text as HTML or plain text. */
  selectionText?: string
  /** Offsets within the body, given together or not at all. Without them the selection is searched for. */
  selectionStart?: number
  selectionEnd?: number
  /** The text as the user sees it, without markup. Null without a caret. */
  textBeforeCursor: string | null
  /** The place of the caret in the body, if it is known more exactly than by the text before it. */
  cursorOffset?: number | undefined
  attachmentKeys?: readonly string[]
}>

/** A segment with its offsets within the body. */
type PlacedSegment = Readonly<{ segment: EditorSegment; start: number; end: number }>

type FoundSelection = Readonly<{ selection?: EditorSelection; highlight?: EditorHighlight }>

const CHARACTER_REFERENCE = /&(?:#\d+|#x[\da-f]+|[a-z][a-z\d]*);/iy

/** Builds the snapshot of a draft. Throws when the selection is not where its offsets say. */
export const buildEditorSnapshot = (input: SnapshotInput): BuiltSnapshot => {
  const { bodyHtml, subject, textBeforeCursor } = input
  const [to, cc, bcc] = [input.to, input.cc, input.bcc].map(splitRecipients) as [string[], string[], string[]]
  const segments = cutSegments(bodyHtml)
  const placed = placeSegments(segments)
  const cursorOffset =
    textBeforeCursor === null
      ? null
      : (input.cursorOffset ?? htmlCodePointOffsetForTextPrefix(bodyHtml, countCodePoints(textBeforeCursor)))
  const { selection, highlight } = findSelection(input, placed, cursorOffset)
  const selections = selection ? [selection] : []
  const anchors = cursorOffset === null ? [] : [placeCursor(placed, cursorOffset)]
  return {
    segments,
    selections,
    anchors,
    snapshot: {
      revision: computeEditorRevision({ ...input, to, cc, bcc, cursorOffset }),
      bodyHtml,
      segments: segments.map(({ id, html, preserve_on_body_replace }) => ({
        id,
        html,
        protected: id === QUOTE_SEGMENT_ID,
        ...(preserve_on_body_replace && { preserve_on_body_replace }),
      })),
      selections: Object.fromEntries(
        selections.map(({ id, segment_id: segmentId, ...place }) => [id, { segmentId, ...place }]),
      ),
      ...(highlight && { highlight }),
      anchors: Object.fromEntries(
        anchors.map(({ id, segment_id: segmentId, offset }) => [id, { segmentId, offset }]),
      ),
      subject,
      to,
      cc,
      bcc,
    },
  }
}

/** The addresses without names, each once. */
const splitRecipients = (entries: readonly string[]): string[] => [
  ...new Set(
    entries
      .flatMap(splitAddressList)
      .map(entry => angleAddressesIn(entry)[0]?.address ?? entry)
      .filter(address => /^[^\s@]*@\S*$/.test(address)),
  ),
]

const cutSegments = (bodyHtml: string): readonly EditorSegment[] => {
  const { authoredHtml, quotedHtml, trailingHtml } = splitQuotedTail(bodyHtml)
  let signatureCount = 0
  const cutAuthored = (source: string, name: string): readonly EditorSegment[] => {
    let textCount = 0
    return splitSignatureBlocks(source).flatMap(({ html, isSignature }): EditorSegment[] => {
      if (isSignature)
        return [
          {
            id: numberedId(SIGNATURE_SEGMENT_ID, ++signatureCount),
            kind: 'signature',
            html,
            provenance: 'signature_prefill',
            preserve_on_body_replace: true,
          },
        ]
      // The first segment exists also without a text, for there must be one that takes the first words.
      if (!html && textCount > 0) return []
      return [{ id: numberedId(name, ++textCount), kind: 'paragraph', html, provenance: 'unknown' }]
    })
  }
  return [
    ...cutAuthored(authoredHtml, BODY_SEGMENT_ID),
    ...(quotedHtml
      ? [{ id: QUOTE_SEGMENT_ID, kind: 'quoted', html: quotedHtml, provenance: 'quoted_message' } as const]
      : []),
    ...(trailingHtml ? cutAuthored(trailingHtml, TAIL_SEGMENT_ID) : []),
  ]
}

const numberedId = (name: string, number: number): string => (number === 1 ? name : `${name}-${number}`)

const placeSegments = (segments: readonly EditorSegment[]): readonly PlacedSegment[] => {
  let start = 0
  return segments.map(segment => {
    const end = start + countCodePoints(segment.html)
    const placed = { segment, start, end }
    start = end
    return placed
  })
}

const isEditable = ({ segment }: PlacedSegment): boolean => segment.id !== QUOTE_SEGMENT_ID

/** The segment that holds the caret. On a border it is the one before. */
const findSegmentAtCursor = (
  placed: readonly PlacedSegment[],
  cursorOffset: number,
): PlacedSegment | undefined => placed.find(({ end }) => end >= cursorOffset)

const findSelection = (
  { bodyHtml, selectionText: text = '', selectionStart: start, selectionEnd: end }: SnapshotInput,
  placed: readonly PlacedSegment[],
  cursorOffset: number | null,
): FoundSelection => {
  const editable = placed.filter(isEditable)
  if (start === undefined && end === undefined) {
    const candidates = text ? editable.filter(({ segment }) => segment.html.includes(text)) : []
    const atCursor = cursorOffset === null ? undefined : findSegmentAtCursor(placed, cursorOffset)
    const found = candidates.find(candidate => candidate === atCursor) ?? candidates[0]
    return found ? { selection: { id: SELECTION_ID, segment_id: found.segment.id, text } } : {}
  }
  if (!isRangeWithin(start, end, countCodePoints(bodyHtml)))
    throw new Error('AI Write V2 selection position invalid')
  const [from = 0, to = 0] = [start, end]
  if (bodyHtml.slice(codePointOffsetToIndex(bodyHtml, from), codePointOffsetToIndex(bodyHtml, to)) !== text)
    throw new Error('AI Write V2 selection position no longer matches the editor')
  const around = editable.find(segment => segment.start <= from && to <= segment.end)
  if (!around) return { highlight: { text, start: from, end: to } }
  const { segment, start: offset } = around
  return {
    selection: { id: SELECTION_ID, segment_id: segment.id, text, start: from - offset, end: to - offset },
  }
}

const isRangeWithin = (start: number | undefined, end: number | undefined, length: number): boolean =>
  Number.isInteger(start) &&
  Number.isInteger(end) &&
  0 <= Number(start) &&
  Number(start) < Number(end) &&
  Number(end) <= length

const placeCursor = (placed: readonly PlacedSegment[], cursorOffset: number): EditorAnchor => {
  const around = findSegmentAtCursor(placed, cursorOffset)
  if (around && isEditable(around))
    return { id: CURSOR_ANCHOR_ID, segment_id: around.segment.id, offset: cursorOffset - around.start }
  // For a caret in the quote, where nothing can be written, the place is the end of the first text.
  return { id: CURSOR_ANCHOR_ID, segment_id: BODY_SEGMENT_ID, offset: placed[0]?.end ?? 0 }
}

/** Finds where in the source this number of characters of the visible text ends, in code points. */
const htmlCodePointOffsetForTextPrefix = (html: string, characterCount: number): number => {
  let index = 0
  for (let seen = 0; seen < characterCount && index < html.length; ) {
    if (html[index] === '<') {
      const end = html.indexOf('>', index)
      index = end === -1 ? html.length : end + 1
      continue
    }
    CHARACTER_REFERENCE.lastIndex = index
    const reference = html[index] === '&' ? CHARACTER_REFERENCE.exec(html)?.[0] : undefined
    index += reference?.length ?? String.fromCodePoint(html.codePointAt(index) ?? 0).length
    seen++
  }
  return countCodePoints(html.slice(0, index))
}
