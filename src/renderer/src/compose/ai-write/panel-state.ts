// The state of the writing panel: its conversation, the running turn, and the answer that waits in the editor.

import { shallowReactive } from 'vue'
import type {
  DraftMutation,
  EditorSnapshot,
  MutationRejection,
  SnapshotSegment,
  SuggestedActions,
} from '#shared/types/ai-write.ts'

type DraftEnvelope = Readonly<{
  subject: string
  to: readonly string[]
  cc: readonly string[]
  bcc: readonly string[]
}>

/** Subject and recipients that came with a text. A flag is the text "true", and an empty value clears only with it. */
export type AiWriteMetadata = Readonly<
  Partial<Record<'to' | 'cc' | 'bcc' | 'subject' | 'recipients_updated' | 'subject_updated', string>> & {
    /** Subject and recipients of the message when the user asked. */
    before?: DraftEnvelope
  }
>

/** A turn with a `kind` carries no draft. */
export type AiWriteTurnMetadata = AiWriteMetadata &
  Readonly<{ kind?: 'clarify' | 'envelope' | 'v2_envelope' | 'no_change' }>

export type AiWriteChatTurn = Readonly<{
  type: 'user' | 'assistant'
  content: string
  /** Absent and null mean different things to the server. */
  metadata?: AiWriteTurnMetadata | null
}>

type DraftContent = DraftEnvelope & Readonly<{ bodyHtml: string }>

/** A draft as a proposal would leave it. */
export type AppliedDraft = DraftContent &
  Readonly<{
    segments: readonly SnapshotSegment[]
    clarification?: string
    changed: Readonly<{ body: boolean; subject: boolean; recipients: boolean }>
    strippedReEmissionBytes: number
  }>

/** A proposal that waits for the user. */
export type AiWriteV2Preview = Readonly<{
  interactionId: string
  summary: string
  simplifiedDiff: boolean
  applied: AppliedDraft
  /** The draft to which the proposal was applied. */
  before: DraftContent
}>

/** What later turns tell the server about an earlier one. */
export type AiWriteInteractionEntry =
  | Readonly<{
      role: 'user'
      content: string
      metadata: Readonly<{ editor_at_request: EditorSnapshot }>
    }>
  | Readonly<{
      role: 'assistant'
      content: string
      metadata: Readonly<{
        kind: 'no_change' | 'clarify' | 'v2_proposal'
        interaction_id: string
        status: 'completed' | 'answered' | 'previewed' | 'accepted' | 'discarded' | 'undone'
        proposal: DraftMutation
        result: Readonly<{
          body_html: string
          subject: string
          to: readonly string[]
          cc: readonly string[]
          bcc: readonly string[]
        }>
      }>
    }>

/** Ids of two elements: the replaced text, and what would replace it. */
export type AiWritePreviewPair = Readonly<{
  originalId: string
  generatedId: string
  /** Absent when the proposal replaces the whole body. */
  segmentId?: string
}>

/**
 * The part of the panel's state that outlives the composer while the user reads another message. Plain data, no live
 * references.
 */
export type AiWritePanelState = Readonly<{
  prompt: string
  chatHistory: readonly AiWriteChatTurn[]
  clarifyQuestion: string | null
  v2InteractionHistory: readonly AiWriteInteractionEntry[]
  v2Completion: string | null
  v2SuggestAgentHandoff: boolean
  v2SuggestedActions: SuggestedActions | null
  generatedMetadata: AiWriteMetadata | null
  hasGeneratedContent: boolean
  hasEnvelopeOnlyResult: boolean
  isReplacementMode: boolean
  generatedContainerId: string | null
  originalContainerId: string | null
  v2Preview: AiWriteV2Preview | null
  v2PreviewContainers: readonly AiWritePreviewPair[]
}>

/** Creates the state. Lists and records are replaced, never changed in place: only the fields are reactive. */
export const createAiWritePanelFields = () =>
  shallowReactive({
    prompt: '',
    chatHistory: [] as readonly AiWriteChatTurn[],

    isGenerating: false,
    /** True once the running turn has brought a text or a status. */
    hasStartedStreaming: false,
    /** The key of a quick action, or "shortcut-" and the id of one of the user's own prompts. */
    activeQuickAction: null as string | null,
    currentReqId: null as string | null,
    /** Ends the running turn. Each turn compares it, so that it only ends itself. */
    abortController: null as AbortController | null,
    /** Keys of the messages that say which tools are running. */
    toolStatusKeysInFlight: [] as readonly string[],

    /** True while an answer waits in the editor. */
    hasGeneratedContent: false,
    generatedMetadata: null as AiWriteMetadata | null,
    generatedContentContainerId: null as string | null,
    originalContentContainerId: null as string | null,
    isReplacementMode: false,
    /** True when the last answer changes only recipients or subject. */
    hasEnvelopeOnlyResult: false,
    clarifyQuestion: null as string | null,
    /** Why the last turn has brought nothing, in the user's words. */
    failure: null as string | null,

    dynamicSuggestions: [] as readonly string[],
    isFetchingSuggestions: false,

    showDiscardConfirmation: false,
    discardConfirmationHasDraft: false,
    showShortcutsDropdown: false,

    v2Preview: null as AiWriteV2Preview | null,
    v2Rejections: [] as readonly MutationRejection[],
    /** The prompt whose proposal was refused, for another try. */
    v2RetryPrompt: null as string | null,
    v2Completion: null as string | null,
    v2SuggestAgentHandoff: false,
    v2SuggestedActions: null as SuggestedActions | null,
    v2DiffSimplified: false,
    v2InteractionHistory: [] as readonly AiWriteInteractionEntry[],
    v2PreviewContainers: [] as readonly AiWritePreviewPair[],
    /** Where the panel stood before a proposal moved it. */
    v2AnchorHome: null as Readonly<{ parent: Element; nextSibling: Node | null }> | null,

    /** Rises with every reset. Work that began under an older number does nothing. */
    sessionEpoch: 0,
    /** Rises with every request for suggestions, and when the panel closes. */
    suggestionsSequence: 0,
    /** The time in milliseconds since the epoch. */
    turnStartedAt: 0,
    /** Subject and recipients of the message when the turn began. */
    envelopeBefore: null as DraftEnvelope | null,
  })

export type AiWritePanelFields = ReturnType<typeof createAiWritePanelFields>
