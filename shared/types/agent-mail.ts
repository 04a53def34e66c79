import type { ComposeAttachmentRef, ReconciledAttachment } from './compose.ts'

/** A message that the agent has written, as its card hands it to the main process. */
export type VedovudDraftParams = Readonly<{
  /** Address of the sending account. */
  email: string
  to: readonly string[]
  subject: string
  body: string
  contentType: 'html' | 'plain'
  accountId?: string
  /** Absent or null for the account's own address. */
  fromAddress?: string | null
  cc?: readonly string[]
  bcc?: readonly string[]
  /** Set when the body lacks the quoted message, which the server then adds. */
  includeOriginal?: boolean
  /** At most one of `replyToMessageId` and `forwardFromMessageId` is given. */
  replyToMessageId?: string | null
  forwardFromMessageId?: string | null
  /** The draft on the server, which the send removes. */
  draftId?: string | null
  /** The message of that draft, which has its attachments. */
  emailId?: string | null
  attachments?: readonly ComposeAttachmentRef[]
  /** Only for saving: the draft is saved automatically, not by the user. */
  autoSave?: boolean
  /**
   * Only for saving: the file in which the draft was written. It finds a draft whose first save got no
   * answer.
   */
  fileKey?: string
  /** The save without an answer. The application may have been restarted since and remember none. */
  unansweredSave?: UnansweredSave
}>

/** A first save that got no answer, and when it began. Nobody knows whether the server has the draft. */
export type UnansweredSave = Readonly<{ draft: VedovudDraftParams; since: number }>

export type VedovudSendResult = Readonly<{
  /** Absent when the server names no message. */
  messageId?: string
  /** Names of the files that are missing in the sent message. An unnamed file is an empty text. */
  missingFiles?: readonly string[]
}>

/** A draft that only this device has comes with a message id alone. */
export type VedovudDraftSaveResult = Readonly<{
  draftId?: string
  /** Changes at each save of a Gmail draft. */
  messageId?: string
  attachments?: readonly ReconciledAttachment[]
}>
