// Applies a proposal of the assistant to a copy of the draft. The quote and the signatures outlive a new body, and are
// not doubled when the new text repeats them.

import type {
  DraftMutation,
  DraftOperation,
  EditorSnapshot,
  MutationRejection,
  SnapshotSegment,
} from '#shared/types/ai-write.ts'
import type { AppliedDraft } from '../panel-state.ts'
import { codePointOffsetToIndex } from './code-points.ts'
import { ALL_OPERATIONS, BODY_SEGMENT_ID, BODY_TARGET_ID } from './contract.ts'
import { splitQuotedTail } from './quote-split.ts'
import { type ReplacedSelection, replaceSelection } from './replace-selection.ts'
import { activeSignatureMarkers, keepSignatureMark, stripMarkedSignatures } from './signature-blocks.ts'
import { validateMutation } from './validate-mutation.ts'

type Segments = readonly SnapshotSegment[]
type Markers = ReadonlySet<string>
type PlacedOperation = Extract<DraftOperation, { type: 'insert_at_anchor' | 'replace_selection' }>
type Applied = Readonly<
  { ok: true; state: AppliedDraft } | { ok: false; rejections: readonly MutationRejection[] }
>

/**
 * Returns the changed draft, or why the proposal was refused. With a `document`, a selection can reach over paragraphs.
 * `scrub` makes the proposed HTML safe. It is called from here because a repeated quote or signature is known by marks
 * that do not outlive it.
 */
export const applyMutation = (
  mutation: DraftMutation,
  snapshot: EditorSnapshot,
  supported: readonly DraftOperation['type'][] = ALL_OPERATIONS,
  document?: Document,
  scrub = (html: string): string => html,
): Applied => {
  const rejections = validateMutation(mutation, snapshot, supported)
  if (rejections.length > 0) return { ok: false, rejections }

  const withoutCopies = getCopyFilter(snapshot.segments)
  const changed = { body: false, subject: false, recipients: false }
  let { segments, subject, to, cc, bcc } = snapshot
  let clarification: string | undefined
  let strippedReEmissionBytes = 0

  for (const operation of mutation.operations) {
    switch (operation.type) {
      case 'replace_body': {
        const { target_id: id, html } = operation
        const kept = withoutCopies(id, html)
        strippedReEmissionBytes += html.length - kept.length
        const signature = segments.find(segment => segment.id === id && isSignature(segment))
        const text = signature ? keepSignatureMark(scrub(kept), signature.html) : scrub(kept)
        segments =
          id === BODY_TARGET_ID ? replaceAuthoredSegments(segments, text) : writeSegment(segments, id, text)
        changed.body = true
        break
      }
      case 'insert_at_anchor':
      case 'replace_selection': {
        const safe = { ...operation, html: scrub(operation.html) }
        const result = changeSegment(segments, safe, snapshot, document)
        if ('rejection' in result) return { ok: false, rejections: [result.rejection] }
        segments = result.segments
        changed.body = true
        break
      }
      case 'set_subject':
        subject = operation.subject
        changed.subject = true
        break
      case 'set_recipients':
        ;({ to, cc, bcc } = operation)
        changed.recipients = true
        break
      case 'ask_clarification':
        clarification = operation.question
        break
      case 'no_change':
        break
    }
  }
  const bodyHtml = segments.map(({ html }) => html).join('')
  const state = { bodyHtml, segments, subject, to, cc, bcc, changed, strippedReEmissionBytes }
  return { ok: true, state: clarification === undefined ? state : { ...state, clarification } }
}

type CopyFilter = (targetId: string, html: string) => string

/** Kept, because a proposal that arrives in pieces is applied many times to one draft, whose quote can be long. */
const copyFilters = new WeakMap<Segments, CopyFilter>()

const getCopyFilter = (segments: Segments): CopyFilter => {
  const filter = copyFilters.get(segments) ?? createCopyFilter(segments)
  copyFilters.set(segments, filter)
  return filter
}

/** Creates a function that removes from a new text what stays in the draft anyway. */
const createCopyFilter = (segments: Segments): CopyFilter => {
  const quoteMarkers = protectedMarkers(segments)
  const signatures = segments.filter(isSignature)
  const authored = segments.filter(segment => !isRetained(segment))
  // A signature that shares its block with words is the user's text, and the new text has to include it.
  const signatureMarkers = markersIn(signatures).difference(markersIn(authored))
  return (targetId, html) => {
    const keepsSignatures = signatureMarkers.size === 0 || signatures.some(({ id }) => id === targetId)
    return authoredOnly(keepsSignatures ? html : stripMarkedSignatures(html, signatureMarkers), quoteMarkers)
  }
}

const isSignature = (segment: SnapshotSegment): boolean => segment.preserve_on_body_replace === true
const isRetained = (segment: SnapshotSegment): boolean => segment.protected === true || isSignature(segment)

const markersIn = (segments: Segments): Markers =>
  new Set(segments.flatMap(({ html }) => [...activeSignatureMarkers(html)]))

const protectedMarkers = (segments: Segments): Markers =>
  new Set(
    segments
      .filter(segment => segment.protected)
      .map(({ html }) => splitQuotedTail(html).marker)
      .filter(isSpecificQuoteMarker),
  )

/** An id names one quote, while other quotes have the same classes. */
const isSpecificQuoteMarker = (marker: string): boolean => marker.startsWith('id:')

const authoredOnly = (html: string, markers: Markers): string => {
  if (markers.size === 0) return html
  const { authoredHtml, marker, quoteIsTrailingElement } = splitQuotedTail(html)
  return quoteIsTrailingElement && markers.has(marker) ? authoredHtml : html
}

const writeSegment = (segments: Segments, id: string, html: string): Segments =>
  segments.map(segment => (segment.id === id ? { ...segment, html } : segment))

/** Puts the new text into the first part that the user has written, and removes the other ones. */
const replaceAuthoredSegments = (segments: Segments, html: string): Segments => {
  if (!segments.some(isRetained)) return [{ id: BODY_TARGET_ID, html }]
  const first = segments.find(segment => !isRetained(segment))
  if (!first) return [{ id: BODY_SEGMENT_ID, html }, ...segments]
  return writeSegment(segments, first.id, html).filter(
    segment => isRetained(segment) || segment.id === first.id,
  )
}

const changeSegment = (
  segments: Segments,
  { type, target_id: id, html }: PlacedOperation,
  { anchors, selections }: EditorSnapshot,
  document: Document | undefined,
): Readonly<{ segments: Segments } | { rejection: MutationRejection }> => {
  const [name, place] = type === 'insert_at_anchor' ? ['anchor', anchors[id]] : ['selection', selections[id]]
  const segment = segments.find(known => known.id === place?.segmentId)
  if (!place || !segment)
    return { rejection: { code: 'unknown_target', detail: `${name} ${id} points at a missing segment` } }
  const result =
    'text' in place
      ? replaceSelection(segment.html, place, html, document)
      : insertAt(segment.html, place.offset, html)
  return 'rejection' in result ? result : { segments: writeSegment(segments, segment.id, result.html) }
}

const insertAt = (text: string, offset: number, html: string): ReplacedSelection => {
  const index = codePointOffsetToIndex(text, offset)
  return { html: text.slice(0, index) + html + text.slice(index) }
}
