// A message on its way from the composer to a server. The queue stores these records as they are.

import type { SendAsIdentity } from './account.ts'

/**
 * Optional fields that may be undefined or null too: all three mean "none", so that records can be passed on
 * as they come.
 */
type Optional<Fields> = { readonly [Name in keyof Fields]?: Fields[Name] | undefined }

export type ComposerMode = 'new' | 'reply' | 'replyAll' | 'forward' | 'draft'

/** A file of a message that is being written, or a picture in its body. */
export type ComposeAttachmentRef = Readonly<{
  filename: string
  mimeType: string
  /** Size in bytes; 0 when unknown. */
  size: number
}> &
  Optional<{
    /** Unique within one composer. */
    clientId: string
    /** The attachment's id in the server's draft. */
    id: string | null
    status: 'uploading' | 'uploaded' | 'failed'
    /** Why the last upload failed. */
    error: string | null
    isInline: boolean
    contentId: string | null
    /**
     * Set for a picture of the signature or the quote. A post to a group cannot have files and is sent
     * without it.
     */
    isLeftOutOfPost: boolean
    /** Marks the picture in the body while it uploads. */
    pendingId: string | null
    /** Address at which the server reads the bytes. */
    storageUrl: string | null
    pageUrl: string | null
    /** Message of an existing attachment, whose bytes the server copies. */
    originMessageId: string | null
    originAttachmentId: string | null
    /**
     * The Message-ID of that message: another program may move it to another folder, where IMAP gives it
     * another id.
     */
    originRfcMessageId: string | null
    /** All three ids are set when that message is a post of an Outlook group. */
    originGroupId: string | null
    originGroupConversationId: string | null
    originGroupPostId: string | null
    /** A file of the cloud drive. Id and path outlive its `storageUrl`. */
    orvistoFileId: string | null
    orvistoPath: string | null
    cloudSource: 'orvisto' | 'gdrive' | 'sharepoint'
  }>

/** One message to send or to save. */
export type ComposeEmailData = Readonly<{
  accountId: string
  to: readonly string[]
  subject: string
  /** Includes the quoted message of a reply or a forward. */
  body: string
  contentType: 'html' | 'plain'
}> &
  Optional<{
    /** Added by the main process. */
    accountEmail: string
    cc: readonly string[]
    bcc: readonly string[]
    /** When absent, the server's draft keeps its attachments. An empty list removes them. */
    attachments: readonly ComposeAttachmentRef[]

    /** Absent for the account's own address. */
    fromAddress: string
    fromIdentitySource: SendAsIdentity['source']
    groupKind: SendAsIdentity['groupKind'] | null
    learnedOutcome: SendAsIdentity['learnedOutcome'] | null
    deliveryMode: 'mailbox' | 'outlook_group_reply'
    groupId: string | null

    threadId: string | null
    conversationId: string | null
    replyToMessageId: string | null
    forwardFromMessageId: string | null
    /** Absent for a message that is no reply. */
    isReplyAll: boolean
    inReplyTo: string | null
    references: readonly string[]
    /** Set when the body lacks the quoted message, which the server then adds. */
    includeOriginal: boolean

    /** Id of the draft in the cache: a temporary one until the first save, then the provider's. */
    emailId: string | null
    draftId: string | null
    /** Revision of the last save. With it the server sends the draft that it has. */
    draftRevision: string | null
    /** The provider's present id of the draft's message. */
    originalMessageId: string | null
    /** Counts as true when absent. */
    autoSave: boolean
    /**
     * An earlier draft of this message, from which its server copies files. It is deleted once they have
     * left.
     */
    replacedDraft: Readonly<{ emailId: string; draftId?: string | null | undefined }>

    /** The same in every attempt of one send, so that it is delivered once. */
    clientSendId: string
    /** ISO text in UTC. */
    scheduledTime: string
  }>

/** Names in the address fields that have no address yet. */
export type OpenNames = Readonly<Record<'to' | 'cc' | 'bcc', readonly string[]>>

/** A message as it is in its composer, ready to be saved as a draft. */
export type ComposeDraftSnapshot = Readonly<{
  mode: ComposerMode
  accountId: string
  /** Absent while it is the account's own address and nobody has chosen it. */
  fromAddress?: string
  /** The user's own addresses, as used to find the recipients of a reply. */
  selfAddrs: readonly string[]
  /** Includes text that is still being typed, as do `cc` and `bcc`. */
  to: readonly string[]
  cc: readonly string[]
  bcc: readonly string[]
  openNames?: OpenNames
  subject: string
  body: string
  /** When absent, the server's draft keeps its attachments. */
  attachments?: readonly ComposeAttachmentRef[]
  originMessageId: string | null
}>

/** An attachment as the server has it after a save. Later saves keep it by this id. */
export type ReconciledAttachment = Readonly<{
  id: string
  contentId: string | null
  storageUrl: string | null
  isInline: boolean
  filename: string | null
  mimeType: string | null
  size: number | null
}>

/** An attachment as the composer gave it to a save. It tells the composer to which list an answer belongs. */
export type SavedAttachment = Readonly<{
  clientId: string | null
  filename: string
  size: number
  contentId: string | null
}>

export type FileUpload = Readonly<{ filename: string; mimeType: string; fileBytes: Uint8Array | ArrayBuffer }>

/** The id of the draft from now on. The ids of its server follow with a `DraftRewire`. */
export type SavedDraft = Readonly<{ emailId: string; draftId: string | null }>

/** Sent when a server has stored the draft. The two ids are equal when only `draftId` is new. */
export type DraftRewire = Readonly<{
  accountId: string
  oldId: string
  newId: string
  draftId: string
  /** Only when the save included a list of files. */
  attachments?: readonly ReconciledAttachment[]
  /** Absent when the draft was stored on its way to being sent. */
  savedAttachments?: readonly SavedAttachment[]
  /** Set when another device has stored the draft, so that no window shows this text yet. */
  isSavedElsewhere?: boolean
}>

/**
 * The versions of a draft that this device has written or knew before, while its server may have got text
 * from elsewhere.
 */
export type UnsavedVersions = Readonly<{
  /** Epoch milliseconds. 0 when this device was away shortly before. */
  since: number
  digests: readonly string[]
}>

/** What was uploaded of a draft whose upload was not answered, and when. The server may have made the draft. */
export type UnansweredDraft = Readonly<{ data: ComposeEmailData; since: number }>

/** The last save of a draft, until a server has confirmed it. */
export type PendingDraftPayload = Pick<
  ComposeEmailData,
  'to' | 'subject' | 'body' | 'contentType' | 'references' | 'fromAddress' | 'accountEmail' | 'attachments'
> &
  Readonly<{
    cc: readonly string[]
    bcc: readonly string[]
    replyToMessageId: string | null
    threadId: string | null
    conversationId: string | null
    groupId: string | null
    inReplyTo: string | null
    originalMessageId: string | null
    /**
     * Digests of the text before the first unsaved version, and of each version. Any of them may be on the
     * server.
     */
    versions?: readonly string[]
  }>

export type PendingDraft<Payload = PendingDraftPayload> = Readonly<{
  emailId: string
  accountId: string
  payload: Payload
  /** ISO text. Null while a save may still be on its way. */
  failedAt: string | null
  /** When the first of these unsaved versions was written. */
  createdAt: string
}>

/** A message that waits in the queue, and so has no `messageId` yet. */
export type QueuedSend = Readonly<{
  messageId: ''
  platform: string
  queued: true
  opId: string
  /** Epoch milliseconds until which the send can be undone. Absent when the message leaves at once. */
  undoUntil?: number
}>

/** A recipient that the server could not match to an address. */
export type UnresolvedRecipient = Readonly<{
  /** The text that the user typed. */
  value: string
  /** Addresses that the server suggests instead. */
  candidates?: readonly string[]
}>
