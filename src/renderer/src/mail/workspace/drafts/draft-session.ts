// The message that is being written in the mail screen, and the draft that it is saved as. The screen has one composer
// at a time, and each composer a session of its own: whoever waits for an answer keeps the session it began with, and
// touches the screen only while `state.session` is still that one.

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
  /** HTML. */
  body: string
  /** Undefined for the account's own address that nobody has picked. */
  fromAddress: string | undefined
  /** Undefined leaves those of the server's draft alone, an empty list removes them. */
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

/** What a composer was started with. */
export type ComposerSlotState = Readonly<{
  /** Another composer for each. A change of the sender gives the open one a new session. */
  id: number
  mode: ComposerMode
  /** The message that is answered or forwarded; in mode "draft" the stored draft itself. */
  originMail: EmailRow | null
  /** The mailbox of a new message, where that need not be the open one. */
  accountId?: string | undefined
  prefillTo?: readonly string[] | undefined
  prefillCc?: readonly string[] | undefined
  prefillSubject?: string | undefined
  prefillBody?: string | undefined
  aiPrompt?: string | undefined
  /** A forward takes its files from the conversation that was open. */
  threadAttachments?: readonly ThreadAttachmentEntry[] | undefined
  threadAttachmentsSettled?: boolean | undefined
  /** The writing assistant's panel, as the user left it. */
  aiWriteRestore?: ParkedAiWriteState | null
  focusRecipients: boolean
  focusedPlace?: FocusedPlace
}>

/** Changes in place, and nothing on screen follows it. */
export type DraftSession = {
  readonly id: number
  readonly mode: ComposerMode
  readonly originMail: EmailRow | null
  /** The draft's row in the cache. Null until the first save has answered. */
  emailId: string | null
  draftId: string | null
  /** The mailbox that holds the draft. */
  senderAccountId: string | null
  senderAccountEmail: string | null
  /** Written in a shared mailbox: the address through which the user reaches that. */
  sharedOwnerEmail?: string | null | undefined
  readonly replyToMessageId: string | null
  readonly forwardFromMessageId: string | null
  /** What the server is known to hold. */
  baseline: DraftContent
  /** Mode "draft": only the user changes it from now on. */
  baselineReady: boolean
  firstSavePromise: Promise<SavedDraft> | null
  updateInFlight: boolean
  /** A save was asked for while another was running. */
  pendingDirty: boolean
  /** The next save asks not whether anything has changed. */
  forceSaveOnce: boolean
  /** It is thrown away: no further save. */
  discarding: boolean
  /** The draft in another mailbox that takes the words since this one's mailbox has gone. */
  successor?: DraftSession | undefined
  /** Such a draft's notice, which says where it is. */
  noticeId?: string
}

export type DraftSaveStatus = 'idle' | 'saving' | 'queued' | 'saved' | 'failed'

/** Part of the page's state: each field is a shallow ref. */
export const createComposerState = () => ({
  /** It takes the place of the reading pane. Null when nothing is being written. */
  composer: null as ComposerSlotState | null,
  /** An answer is asked for, and waits for the text of the message. */
  isAnswerDue: false,
  session: null as DraftSession | null,
  /** These two follow the session, for the composer to send with. */
  composerEmailId: null as string | null,
  composerDraftId: null as string | null,
  composerSaveStatus: 'idle' as DraftSaveStatus,
  /** ISO text. */
  composerDraftSavedAt: null as string | null,
  composerSending: false,
  composerUploading: false,
  senderSwitching: false,
  /** The message to archive once the open composer has sent its answer. */
  pendingArchiveAfterSend: null as AnsweredMail | null,
})

export type AnsweredMail = Readonly<{
  emailId: string
  accountId: string
  /**
   * Its list would not follow otherwise. Null for what stays: archived mail, and the user's own message in Sent, which
   * they answer to write to the same people once more.
   */
  folderToLeave: Promise<string | null>
}>

/** The composer still answers after it has left the screen. */
export type OpenDraft = Readonly<{ session: DraftSession; slot: ComposerSlotState; composer: ComposerApi }>

/** What the open composer holds beyond its draft, ready to be saved. */
export type UnsavedDraft = Readonly<{
  session: DraftSession
  content: DraftContent
  payload: ComposeEmailData
  /** Where it was written. That mailbox is no longer connected. */
  lostAccountId?: string
  lostEmailId?: string | null
}>

/** A message that the main process still holds back. */
export type PendingSendEntry = Readonly<{
  opId: string
  accountId: string
  /** In epoch milliseconds. */
  undoUntil: number
  subject: string
  /** To archive once the message cannot be taken back any more. */
  answered: AnsweredMail | null
}>

export type TemplateSnapshot = Readonly<{ subject: string; bodyHtml: string; hasUnsavedImages: boolean }>

/** The mounted composer. */
export type ComposerApi = Readonly<{
  /** Returns how to take it out again, until the text changes. Null while the assistant writes. */
  insertTemplate(template: MailTemplate, onUndoOutdated: () => void): (() => void) | null
  /** Without the signature. */
  templateSnapshot(): TemplateSnapshot
  snapshot(): ComposeDraftSnapshot
  /** The answer to a save, with what that save has carried. */
  applyReconciledAttachments(
    reconciled: readonly ReconciledAttachment[],
    savedAttachments?: readonly SavedAttachment[],
  ): void
  /** Returns the files that have come in since. Null when there is nothing to wait for. */
  untilUploadsEnd(): Promise<readonly ComposeAttachmentRef[]> | null
  listOwnUploads(): readonly ComposeAttachmentRef[]
  /** From an earlier composer of the same draft. They show until `arrival`, and nothing is sent without them. */
  expectFiles(
    files: readonly ComposeAttachmentRef[],
    arrival: Promise<readonly ComposeAttachmentRef[]>,
  ): Promise<void>
  /** From an earlier composer of the same draft. */
  takeUploadedFiles(files: readonly ComposeAttachmentRef[]): void
  /** Before the message goes on as another draft: the server copies its files out of the one that it leaves. */
  copyFilesFromDraft(emailId: string): void
  /** Turns half-typed recipients into chips. Before the last save. */
  flushPendingForClose(): void
  /** Asks when the user has written something. Returns whether the message can go. */
  confirmDiscard(): Promise<boolean>
  /** Null while the panel of the writing assistant is closed. Ends what it is writing. */
  captureAiWriteState(): AiWriteParkedState | null
  findFocusedPlace(): FocusedPlace
  send(): Promise<void>
  /** The message is reviewed, and leaves afterwards if the composer is still there. */
  readonly isSendUnderReview: boolean
  /** Also while the user reads the findings, and when nothing is to be sent. */
  readonly sendCheckBusy: boolean
  /** What has become of the message. Null when it is still here. */
  untilSendEnds(): Promise<Departure | null>
  /** Whether the last send has failed without telling what became of the message. */
  isMaybeScheduled(): boolean
  /** What a request to schedule has left at the server that seemed to fail. Null when there was none. */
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
