// The types by which the composer and the assistant's panel in it know each other.

import type { ProviderKind } from '#shared/mail/account-ids.ts'
import type { WireWriteMode } from '#shared/mail/write-mode.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { AiWriteMetadata, AiWritePanelState } from './panel-state.ts'
import type { AiWriteSession } from './session/session-state.ts'

/** Fields in snake case cross to the server as they are. */
export type AiWriteCursorContext = Readonly<{
  text_before_cursor: string
  text_after_cursor: string
  is_at_end: boolean
  is_at_start: boolean
}>

export type AiWriteAttachmentSource = Readonly<{
  id: string
  filename: string
  mime_type: string
  source: 'original_message' | 'draft'
  status: 'pending' | 'failed' | 'ready'
  storage_url?: string
  orvisto_file_id?: string
  orvisto_path?: string
  /** These four come together, and say where the provider keeps the file. */
  platform?: ProviderKind
  account_id?: string
  message_id?: string
  attachment_id?: string
}>

export type AiWritePanelInputs = {
  /** The panel takes its anchor, its selection and its first mode from this session. */
  session: AiWriteSession
  editorElement: HTMLElement
  mode: WireWriteMode
  showSuggestedPrompts: boolean
  originalEmail?: EmailRow | null
  /** Every request carries these fields. */
  emailContext: Readonly<{
    subject: string
    to: readonly string[]
    cc: readonly string[]
    bcc: readonly string[]
    from_email?: string
  }>
  attachmentContextSources: readonly AiWriteAttachmentSource[]
  getCursorContext: () => AiWriteCursorContext | null
  showSpaceOptout: boolean
  allowAgentHandoff?: boolean
}

export type AiWriteAcceptPayload = Readonly<{
  content: null
  metadata: AiWriteMetadata | null
  /** Null when only recipients or subject change. */
  aiHtml: string | null
  /** The body without the accepted text. Absent for a proposal. */
  bodyBefore?: string
  /** What a proposal has changed. Absent for a text. */
  v2?: Readonly<{
    interactionId: string
    summary: string
    changed: Readonly<{ body: boolean; subject: boolean; recipients: boolean }>
    subject: string
    to: readonly string[]
    cc: readonly string[]
    bcc: readonly string[]
    /** The draft as it was before the proposal. */
    undo: Readonly<{
      bodyHtml: string
      subject: string
      to: readonly string[]
      cc: readonly string[]
      bcc: readonly string[]
    }>
  }>
}>

export type AiWritePanelEvents = {
  'generation-start': []
  accept: [accepted: AiWriteAcceptPayload]
  discard: []
  /** The user goes on without the assistant. */
  dismissed: [how: Readonly<{ hadPrompt: boolean }>]
  /** Follows `accept`, `discard` and `dismissed`. */
  close: []
  'space-optout': []
  'continue-in-agent': [state: AiWritePanelState]
}

export type AiWritePanelMethods = Readonly<{
  /** True while a turn runs, or its result waits for the user. */
  isWorking: boolean
  /** Puts the text into the field, but sends nothing. */
  prefillPrompt(text: string): void
  /** Brings the field into sight and gives it the focus. */
  showPrompt(): void
  /** Begins a dictation into the field, or ends it. */
  toggleVoiceInput(): void
  /** Ends a turn that is still being written. Nothing of its answer stays, and the prompt is in the field again. */
  dropRunningTurn(): void
  /**
   * Accepts an answer that waits, and closes the panel. Call it before a send. Returns true when an answer was still
   * being written, of which nothing stays.
   */
  forceCommit(): boolean
  handleEscapeKey(): void
  exportState(): AiWritePanelState
  /** Reads the message with the panel back where the user opened it. A proposal moves the panel away. */
  readWithAnchorInPlace<Answer>(read: () => Answer): Answer
  importState(state: AiWritePanelState): void
  /** Notes that the user has undone an accepted proposal. */
  markV2Undone(interactionId: string): void
}>
