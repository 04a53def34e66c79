// What the composer and the assistant's panel in it have of each other.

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
  /** These four come together: where the provider keeps it. */
  platform?: ProviderKind
  account_id?: string
  message_id?: string
  attachment_id?: string
}>

export type AiWritePanelInputs = {
  /** Its anchor, selection and first mode are those of the panel. */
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
  /** For a text: the body without it. */
  bodyBefore?: string
  /** For a proposal. */
  v2?: Readonly<{
    interactionId: string
    summary: string
    changed: Readonly<{ body: boolean; subject: boolean; recipients: boolean }>
    subject: string
    to: readonly string[]
    cc: readonly string[]
    bcc: readonly string[]
    /** The draft before. */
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
  /** The user goes on without it. */
  dismissed: [how: Readonly<{ hadPrompt: boolean }>]
  /** Follows each of the three above. */
  close: []
  'space-optout': []
  'continue-in-agent': [state: AiWritePanelState]
}

export type AiWritePanelMethods = Readonly<{
  /** A turn runs, or its result waits for the user. */
  isWorking: boolean
  /** Fills the field and sends nothing. */
  prefillPrompt(text: string): void
  /** Brings the field into sight and gives it the focus. */
  showPrompt(): void
  /** Begins a dictation into the field, or ends it. */
  toggleVoiceInput(): void
  /** Of an answer that is still being written nothing stays, and its wish is in the field again. */
  dropRunningTurn(): void
  /**
   * Before a send: accepts an answer that waits, and closes. Answers true when one was still being written, of which nothing
   * stays.
   */
  forceCommit(): boolean
  handleEscapeKey(): void
  exportState(): AiWritePanelState
  /** For keeping the message: a proposal has moved the panel away from the place that it was opened at. */
  readWithAnchorAtHome<Answer>(read: () => Answer): Answer
  importState(state: AiWritePanelState): void
  /** An accepted proposal was taken back. */
  markV2Undone(interactionId: string): void
}>
