// One turn of the writing assistant: what the composer asks, and what comes back. Fields in snake case cross
// to the server as they are. Offsets count Unicode code points of the HTML source.

import type { WireWriteMode } from '#shared/mail/write-mode.ts'

/** Asks for a text. The composer adds fields of the message that is answered. */
export type AiWriteRequest = Readonly<{
  user_prompt: string
  /** The selection as HTML. Empty when nothing is selected or proposed. */
  user_selection_text: string
  mode: WireWriteMode
  language: string
  chat_history: readonly object[]
  /** Says that the window removes remarks about tools from the text. */
  supports_tool_status: true
  ai_write_agentic?: true
  text_before_cursor?: string
  text_after_cursor?: string
  is_at_end?: boolean
  is_at_start?: boolean
  ai_write_intent?: 'insert' | WireWriteMode
  existing_draft_content?: string
  [field: string]: unknown
}>

/** Asks for changes of the draft instead of a text. */
export type AiWriteProposalRequest = AiWriteRequest &
  Readonly<{
    client_capabilities: Readonly<{
      operations: readonly DraftOperation['type'][]
      supports_agent_handoff: boolean
      supports_suggested_actions: true
      [field: string]: unknown
    }>
    editor_revision: string
    editor_segments: readonly EditorSegment[]
    editor_selections: readonly EditorSelection[]
    editor_anchors: readonly EditorAnchor[]
    editor_highlight?: EditorHighlight
    attachment_sources: readonly object[]
  }>

/** A part of the body. The HTML of all segments in their order is the body. */
export type EditorSegment = Readonly<{
  id: string
  kind: 'paragraph' | 'signature' | 'quoted'
  html: string
  provenance: 'unknown' | 'signature_prefill' | 'quoted_message'
  preserve_on_body_replace?: true
}>

export type EditorSelection = Readonly<{
  id: string
  segment_id: string
  text: string
  /** Offset within the segment, as is `end`. */
  start?: number
  end?: number
}>

export type EditorAnchor = Readonly<{ id: string; segment_id: string; offset: number }>

/** A selection that does not lie inside one editable segment. Offsets count within the whole body. */
export type EditorHighlight = Readonly<{ text: string; start: number; end: number }>

export type SnapshotSegment = Readonly<{
  id: string
  html: string
  protected?: boolean
  preserve_on_body_replace?: true
}>

/** The draft as it was when the assistant was asked. */
export type EditorSnapshot = Readonly<{
  revision: string
  bodyHtml: string
  segments: readonly SnapshotSegment[]
  selections: Readonly<
    Record<string, Readonly<{ segmentId: string; text: string; start?: number; end?: number }>>
  >
  highlight?: EditorHighlight
  anchors: Readonly<Record<string, Readonly<{ segmentId: string; offset: number }>>>
  subject: string
  to: readonly string[]
  cc: readonly string[]
  bcc: readonly string[]
}>

type TargetedOperation<Type extends string> = Readonly<{
  type: Type
  target_id: string
  html: string
  preview_mode?: 'word' | 'paragraph'
}>

export type DraftOperation =
  | TargetedOperation<'replace_body'>
  | TargetedOperation<'insert_at_anchor'>
  | TargetedOperation<'replace_selection'>
  | Readonly<{ type: 'set_subject'; subject: string }>
  | Readonly<{
      type: 'set_recipients'
      to: readonly string[]
      cc: readonly string[]
      bcc: readonly string[]
    }>
  | Readonly<{ type: 'ask_clarification'; question: string }>
  | Readonly<{ type: 'no_change'; message: string; suggest_agent_handoff?: boolean }>

export type SuggestedActions = Readonly<{ rewrite: boolean; agent: boolean }>

/** Changes of a draft that the assistant proposes. */
export type DraftMutation = Readonly<{
  /** Empty when the server names none. */
  contract_version: string
  request_id: string
  /** Revision of the snapshot for which the changes were made. */
  base_revision: string
  suggested_actions?: SuggestedActions
  summary: string
  operations: readonly DraftOperation[]
}>

/** Why a proposal cannot be applied. */
export type MutationRejection = Readonly<{ code: string; detail: string }>

export type AiDraftWriteStart = Readonly<{
  /** An id that the window makes up. Every event of the turn carries it. */
  reqId: string
  body: AiWriteRequest
  /** Asks for a proposal instead of a text. */
  variant?: 'v2'
}>

/**
 * Events of a turn. A turn for a text ends with one "done" or "error". A turn for a proposal ends with the
 * first "done", and the last proposal, rejection or error before it counts; the fallback "v1" means that the
 * text should be asked for instead. After a cancel nothing more comes.
 */
export type AiDraftWriteEvent = Readonly<{ reqId: string }> &
  (
    | Readonly<{ type: 'chunk'; data: string }>
    | Readonly<{ type: 'done' }>
    | Readonly<{ type: 'error'; message: string }>
    | Readonly<{ type: 'v2-status'; stage: string; tools?: readonly string[] }>
    /** A null mutation takes the last preview back. */
    | Readonly<{ type: 'v2-preview'; mutation: DraftMutation | null }>
    | Readonly<{ type: 'v2-mutation'; mutation: DraftMutation }>
    | Readonly<{ type: 'v2-rejected'; rejections: readonly MutationRejection[]; fallback: string }>
    | Readonly<{ type: 'v2-error'; message: string; fallback: string }>
  )

export type ReplySuggestionRequest = Readonly<{
  email: Readonly<{
    id: string
    subject: string
    from: string
    to: string
    cc: string
    text_body: string
    html_body: string
    snippet: string
    platform: string
  }>
  metadata: Readonly<{
    thread_id: string | null
    message_id: string | null
    mode: WireWriteMode
    language: string
  }>
}>

export type ReplySuggestions = Readonly<{ suggestions: readonly string[] }>

/** One of the user's own prompts. */
export type AiShortcut = Readonly<{
  id: string
  name: string
  instruction: string
  category: 'compose' | 'reply' | 'general'
  is_active: boolean
  /** Lower ones come first. */
  order: number
  created_at?: string
  updated_at?: string
}>

export type NewAiShortcut = Pick<AiShortcut, 'name' | 'instruction' | 'category' | 'is_active'>
export type AiShortcutPatch = Partial<NewAiShortcut>
