// The types of the message that is being written in the mail screen, and of the draft that it is saved as. The screen
// has one composer at a time, and each composer has its own session: code that waits keeps the session it began with,
// and changes the screen only while `state.session` is still that one.

import type { AiWriteParkedState, ParkedAiWriteState } from '#renderer/compose/ai-write/park-store.ts'
import type { Departure, FocusedPlace } from '#renderer/compose/composer-context.ts'
import type {
  ComposeAttachmentRef,
  ComposeDraftSnapshot,
  ComposeEmailData,
  ComposerMode,
  OpenNames,
  ReconciledAttachment,
  SavedAttachment,
  SavedDraft,
} from '#shared/types/compose.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { MailTemplate } from '#shared/types/mail-template.ts'
import type { ScheduledEmail } from '#shared/types/scheduled-email.ts'
import type { ThreadAttachmentEntry } from '../../store/email/state.ts'

/** A draft as it is compared and saved. */
export type DraftContent = Readonly<{
  to: readonly string[]
  cc: readonly string[]
  bcc: readonly string[]
  openNames: OpenNames | undefined
  subject: string
  /** The body as HTML. */
  body: string
  /** Undefined for the account's own address, unless the user has chosen it. */
  fromAddress: string | undefined
  /** Undefined leaves the files of the server's draft alone, an empty list removes them. */
  attachments: readonly ComposeAttachmentRef[] | undefined
}>

export const EMPTY_BASELINE: DraftContent = {
  to: [],
  cc: [],
  bcc: [],
  openNames: undefined,
  subject: '',
  body: '',
  fromAddress: undefined,
  attachments: undefined,
}

/** The values that a composer was started with. */
export type ComposerSlotState = Readonly<{
  /** Each id gets a new composer. Changing the sender starts a new session in the same composer. */
  id: number
  mode: ComposerMode
  /** The message that is replied to or forwarded; in mode "draft" the stored draft itself. */
  originMail: EmailRow | null
  /** The account of a new message, if it need not be the viewed one. */
  accountId?: string | undefined
  prefillTo?: readonly string[] | undefined
  prefillCc?: readonly string[] | undefined
  prefillSubject?: string | undefined
  prefillBody?: string | undefined
  aiPrompt?: string | undefined
  /** The files of the open conversation, for a forward. */
  threadAttachments?: readonly ThreadAttachmentEntry[] | undefined
  threadAttachmentsSettled?: boolean | undefined
  /** The state in which the user has left the writing assistant's panel. */
  aiWriteRestore?: ParkedAiWriteState | null
  focusRecipients: boolean
  focusedPlace?: FocusedPlace
}>

/** The state of the draft behind a composer. Not reactive: it is changed in place. */
export type DraftSession = {
  readonly id: number
  readonly mode: ComposerMode
  readonly originMail: EmailRow | null
  /** The draft's row in the cache. Null until the first save has answered. */
  emailId: string | null
  draftId: string | null
  /** The account that holds the draft. */
  senderAccountId: string | null
  senderAccountEmail: string | null
  /** For a draft in a shared mailbox: the address through which the user has access to it. */
  sharedOwnerEmail?: string | null | undefined
  readonly replyToMessageId: string | null
  readonly forwardFromMessageId: string | null
  /** The content that the server is known to have. */
  baseline: DraftContent
  /** In mode "draft", true once the editor is filled: from then on only the user changes the content. */
  baselineReady: boolean
  firstSavePromise: Promise<SavedDraft> | null
  updateInFlight: boolean
  /** True when a save was requested while another one was running. */
  pendingDirty: boolean
  /** True when the next save must run even if nothing has changed. */
  forceSaveOnce: boolean
  /** True once the draft is discarded: it is not saved again. */
  discarding: boolean
  /** The draft in another account that keeps the text since this draft's account was removed. */
  successor?: DraftSession | undefined
  /** The toast that says in which other account the draft is. */
  noticeId?: string
}

export type DraftSaveStatus = 'idle' | 'saving' | 'queued' | 'saved' | 'failed'

/** The composer's part of the page's state. Each field is a shallow ref. */
export const createComposerState = () => ({
  /** The open composer, shown in place of the reading pane. Null when nothing is being written. */
  composer: null as ComposerSlotState | null,
  /** True while a requested reply waits for the text of the message. */
  isAnswerDue: false,
  session: null as DraftSession | null,
  /** The next two are the ids of the session, with which the composer sends. */
  composerEmailId: null as string | null,
  composerDraftId: null as string | null,
  composerSaveStatus: 'idle' as DraftSaveStatus,
  /** The time of the last save, as ISO text. */
  composerDraftSavedAt: null as string | null,
  composerSending: false,
  composerUploading: false,
  senderSwitching: false,
  /** The message to archive once the open composer has sent the reply to it. */
  pendingArchiveAfterSend: null as AnsweredMail | null,
})

export type AnsweredMail = Readonly<{
  emailId: string
  accountId: string
  /**
   * The folder that the message leaves, whose list must be updated. Null for a message that stays: archived mail, and
   * the user's own message in Sent, which they reply to in order to write to the same people again.
   */
  folderToLeave: Promise<string | null>
}>

/** A composer with its session. Its methods still work after it has left the screen. */
export type OpenDraft = Readonly<{ session: DraftSession; slot: ComposerSlotState; composer: ComposerApi }>

/** The unsaved content of the open composer, ready to be saved. */
export type UnsavedDraft = Readonly<{
  session: DraftSession
  content: DraftContent
  payload: ComposeEmailData
  /** The account in which the draft was written, if that is no longer connected. */
  lostAccountId?: string
  lostEmailId?: string | null
}>

/** A message that the main process still holds back, so that the user can undo the send. */
export type PendingSendEntry = Readonly<{
  opId: string
  accountId: string
  /** In epoch milliseconds. */
  undoUntil: number
  subject: string
  /** The message to archive once the send cannot be undone any more. */
  answered: AnsweredMail | null
}>

export type TemplateSnapshot = Readonly<{ subject: string; bodyHtml: string; hasUnsavedImages: boolean }>

/** The methods of the mounted composer. */
export type ComposerApi = Readonly<{
  /** Returns a function that removes the template again, until the text changes. Null while the assistant writes. */
  insertTemplate(template: MailTemplate, onUndoOutdated: () => void): (() => void) | null
  /** The message as a template, without the signature. */
  templateSnapshot(): TemplateSnapshot
  snapshot(): ComposeDraftSnapshot
  /** Takes over the file ids that a save has returned. `savedAttachments` are the files that were saved. */
  applyReconciledAttachments(
    reconciled: readonly ReconciledAttachment[],
    savedAttachments?: readonly SavedAttachment[],
  ): void
  /** Waits for running uploads and returns their files. Null when there is nothing to wait for. */
  waitForUploads(): Promise<readonly ComposeAttachmentRef[]> | null
  listOwnUploads(): readonly ComposeAttachmentRef[]
  /** Shows files that an earlier composer of the same draft still uploads. Nothing is sent before `arrival`. */
  expectFiles(
    files: readonly ComposeAttachmentRef[],
    arrival: Promise<readonly ComposeAttachmentRef[]>,
  ): Promise<void>
  /** Adds files that an earlier composer of the same draft has uploaded. */
  addUploadedFiles(files: readonly ComposeAttachmentRef[]): void
  /** Call it before the message becomes another draft: the server copies its files out of the one that it leaves. */
  copyFilesFromDraft(emailId: string): void
  /** Turns half-typed recipients into chips. Call it before the last save. */
  flushPendingForClose(): void
  /** Asks before written text is discarded. Returns whether it may be. */
  confirmDiscard(): Promise<boolean>
  /** Stops the writing assistant and returns the state of its panel. Null while that is closed. */
  captureAiWriteState(): AiWriteParkedState | null
  findFocusedPlace(): FocusedPlace
  send(): Promise<void>
  /** True while the message is checked before it is sent. It leaves afterwards if the composer is still open. */
  readonly isSendUnderReview: boolean
  /** True while a check runs or the user reads its findings, also when nothing is to be sent. */
  readonly sendCheckBusy: boolean
  /** Waits for a running send and returns its outcome. Null when the message has not left. */
  waitForSendEnd(): Promise<Departure | null>
  /** Whether the last send has failed without telling what became of the message. */
  isMaybeScheduled(): boolean
  /** Looks for the scheduled message of a request that seemed to fail. Null when there was no such request. */
  findLateSchedule(): Promise<ScheduledEmail | undefined> | null
}>

export type ComposeRequest = Readonly<{
  origin?: EmailRow | null
  accountId?: string
  prefillTo?: readonly string[]
  prefillCc?: readonly string[]
  prefillSubject?: string
  prefillBody?: string
  aiPrompt?: string
  source?: string
}>
