import type { ComposeAttachmentRef, ReconciledAttachment } from './compose.ts'

/** A message that the agent has written, as its card hands it to the main process. */
export type VedovudDraftParams = Readonly<{
  /** The address of the mailbox. */
  email: string
  to: readonly string[]
  subject: string
  body: string
  contentType: 'html' | 'plain'
  accountId?: string
  /** Absent or null for the mailbox's own address. */
  fromAddress?: string | null
  cc?: readonly string[]
  bcc?: readonly string[]
  /** The body lacks the quoted message, so the server adds it. */
  includeOriginal?: boolean
  /** At most one of these two is given. */
  replyToMessageId?: string | null
  forwardFromMessageId?: string | null
  /** The server's draft, which the send puts away. */
  draftId?: string | null
  /** The message of that draft, on which its attachments lie. */
  emailId?: string | null
  attachments?: readonly ComposeAttachmentRef[]
  /** Only for saving: nobody has asked for it. */
  autoSave?: boolean
  /** Only for saving: the file that the draft was written in. By it a draft is found whose first save got no answer. */
  fileKey?: string
  /** That save: the application may have started anew since, and remembers none. */
  unansweredSave?: UnansweredSave
}>

/** A first save that has begun, and when. Without its answer nobody knows whether the mailbox has the draft. */
export type UnansweredSave = Readonly<{ draft: VedovudDraftParams; since: number }>

export type VedovudSendResult = Readonly<{
  /** Absent when the server names none. */
  messageId?: string
  /** The names of the files without which it has left. An unnamed one is an empty text. */
  missingFiles?: readonly string[]
}>

/** A draft that only this device keeps has a message id alone. */
export type VedovudDraftSaveResult = Readonly<{
  draftId?: string
  /** Gmail gives a draft a new one at each save. */
  messageId?: string
  attachments?: readonly ReconciledAttachment[]
}>
