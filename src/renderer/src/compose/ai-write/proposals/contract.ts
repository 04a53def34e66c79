// The contract between the composer and the server about a draft: the names of its parts, and what may be done to each.

import type {
  AiWriteProposalRequest,
  DraftOperation,
  EditorAnchor,
  EditorSegment,
  EditorSelection,
  EditorSnapshot,
} from '#shared/types/ai-write.ts'

type OperationType = DraftOperation['type']
type TargetedType = Extract<DraftOperation, { target_id: string }>['type']
type Capabilities = AiWriteProposalRequest['client_capabilities']

/** A snapshot of the draft, and its lists as the server gets them. */
export type BuiltSnapshot = Readonly<{
  snapshot: EditorSnapshot
  segments: readonly EditorSegment[]
  selections: readonly EditorSelection[]
  anchors: readonly EditorAnchor[]
}>

/** A proposal that names another version is refused. */
export const CONTRACT_VERSION = 'ai-write-2'

export const TARGETED: readonly TargetedType[] = ['replace_body', 'insert_at_anchor', 'replace_selection']
/** A proposal has at most one of each. */
export const SINGLETON: readonly OperationType[] = [
  'set_subject',
  'set_recipients',
  'ask_clarification',
  'no_change',
]
export const ALL_OPERATIONS: readonly OperationType[] = [...TARGETED, ...SINGLETON]

export const DESKTOP_CAPABILITIES = { client: 'desktop', operations: ALL_OPERATIONS } as const

/** The target that means all that the user has written, above and below a quote. */
export const BODY_TARGET_ID = 'body'

/** The id of the first segment of each kind. Further ones get "-2", "-3" and so on. */
export const BODY_SEGMENT_ID = 'text'
export const TAIL_SEGMENT_ID = 'text-below'
export const SIGNATURE_SEGMENT_ID = 'signature'
export const QUOTE_SEGMENT_ID = 'quote'

export const SELECTION_ID = 'selection'
export const CURSOR_ANCHOR_ID = 'caret'

export const toRequestExtras = (
  { snapshot, segments, selections, anchors }: BuiltSnapshot,
  capabilities: Capabilities,
) => ({
  client_capabilities: capabilities,
  editor_revision: snapshot.revision,
  editor_segments: segments,
  editor_selections: selections,
  ...(snapshot.highlight && { editor_highlight: snapshot.highlight }),
  editor_anchors: anchors,
})

export const protectedSegmentIds = ({ segments }: EditorSnapshot): readonly string[] =>
  segments.filter(segment => segment.protected).map(({ id }) => id)

/** Which ids each kind of operation may name. */
export const targetIdsByKind = (
  snapshot: EditorSnapshot,
): Readonly<Record<TargetedType, ReadonlySet<string>>> => {
  const editable = snapshot.segments.filter(segment => !segment.protected)
  return {
    replace_body: new Set([BODY_TARGET_ID, ...editable.map(({ id }) => id)]),
    insert_at_anchor: new Set(Object.keys(snapshot.anchors)),
    replace_selection: new Set(Object.keys(snapshot.selections)),
  }
}
