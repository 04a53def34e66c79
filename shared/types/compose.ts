// A message on its way from the composer to a server. The operation queue stores these records as they are.

import type { SendAsIdentity } from './account.ts'

/** Whoever builds such a record hands on what they have: absent, undefined and null all say "none". */
type Optional<Fields> = { readonly [Name in keyof Fields]?: Fields[Name] | undefined }

export type ComposerMode = 'new' | 'reply' | 'replyAll' | 'forward' | 'draft'

/** A file of a message that is being written, or a picture in its body. */
export type ComposeAttachmentRef = Readonly<{
  filename: string
  mimeType: string
  /** In bytes; 0 when unknown. */
  size: number
}> &
  Optional<{
    /** Tells the entries of one composer apart. */
    clientId: string
    /** The id that the attachment has on the server's draft. */
    id: string | null
    status: 'uploading' | 'uploaded' | 'failed'
    /** Why the last upload failed. */
    error: string | null
    isInline: boolean
    contentId: string | null
    /** A picture of the signature or the quote: a post to a group, which can hold no files, leaves without it. */
    isLeftOutOfPost: boolean
    /** Marks the picture in the body while it uploads. */
    pendingId: string | null
    /** Where the server reads the bytes. */
    storageUrl: string | null
    pageUrl: string | null
    /** An attachment of another message, whose bytes the server copies. */
    originMessageId: string | null
    originAttachmentId: string | null
    /** The Message-ID of that message: another program may move it to another folder, where IMAP gives it another id. */
    originRfcMessageId: string | null
    /** All three when that message is a post of an Outlook group. */
    originGroupId: string | null
    originGroupConversationId: string | null
    originGroupPostId: string | null
    /** A file of the cloud drive. These outlive its `storageUrl`. */
    orvistoFileId: string | null
    orvistoPath: string | null
    cloudSource: 'orvisto' | 'gdrive' | 'sharepoint'
  }>

/** One message to send or to save. */
export type ComposeEmailData = Readonly<{
  accountId: string
  to: readonly string[]
  subject: string
  /** With the quoted message of a reply or a forward. */
  body: string
  contentType: 'html' | 'plain'
}> &
  Optional<{
    /** Added by the main process. */
    accountEmail: string
    cc: readonly string[]
    bcc: readonly string[]
    /** Absent leaves those of the server's draft alone, an empty list removes them. */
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
    /** The body lacks the quoted message, so the server adds it. */
    includeOriginal: boolean

    /** The draft's row in the cache: a temporary id until the first save, then the provider's. */
    emailId: string | null
    draftId: string | null
    /** Of the last save. With it the server sends the draft that it holds. */
    draftRevision: string | null
    /** The provider's present id of the draft itself. */
    originalMessageId: string | null
    /** True when absent. */
    autoSave: boolean
    /** An earlier draft of this message, from which its server copies files. It is deleted once they have left. */
    replacedDraft: Readonly<{ emailId: string; draftId?: string | null | undefined }>

    /** The same in every attempt of one send, so that it is delivered once. */
    clientSendId: string
    /** ISO text in UTC. */
    scheduledTime: string
  }>

/** Whom the fields of a message name without an address. */
export type OpenNames = Readonly<Record<'to' | 'cc' | 'bcc', readonly string[]>>

/** A message as it stands in its composer, ready to be saved as a draft. */
export type ComposeDraftSnapshot = Readonly<{
  mode: ComposerMode
  accountId: string
  /** Absent for the account's own address that nobody has picked. */
  fromAddress?: string
  /** The user's own addresses with which the recipients of a reply were found. */
  selfAddrs: readonly string[]
  /** With what is typed and no chip yet. */
  to: readonly string[]
  cc: readonly string[]
  bcc: readonly string[]
  openNames?: OpenNames
  subject: string
  body: string
  /** Absent leaves those of the server's draft alone. */
  attachments?: readonly ComposeAttachmentRef[]
  originMessageId: string | null
}>

/** An attachment as the server holds it after a save. Later saves keep it by this id. */
export type ReconciledAttachment = Readonly<{
  id: string
  contentId: string | null
  storageUrl: string | null
  isInline: boolean
  filename: string | null
  mimeType: string | null
  size: number | null
}>

/** An attachment as the composer handed it to a save. By these the composer tells which list an answer belongs to. */
export type SavedAttachment = Readonly<{
  clientId: string | null
  filename: string
  size: number
  contentId: string | null
}>

export type FileUpload = Readonly<{ filename: string; mimeType: string; fileBytes: Uint8Array | ArrayBuffer }>

/** `emailId` names the draft from now on. The ids of its server follow with a `DraftRewire`. */
export type SavedDraft = Readonly<{ emailId: string; draftId: string | null }>

/** A server has stored the draft. The two ids are equal when only `draftId` is new. */
export type DraftRewire = Readonly<{
  accountId: string
  oldId: string
  newId: string
  draftId: string
  /** Only when the save has carried a list of files. */
  attachments?: readonly ReconciledAttachment[]
  /** Absent when the draft was stored on its way to being sent. */
  savedAttachments?: readonly SavedAttachment[]
  /** Another device has stored it: no window shows this text yet. */
  isSavedElsewhere?: boolean
}>

/** What this device has written in a draft, or knew of it before, while its server may have got words from elsewhere. */
export type UnsavedVersions = Readonly<{
  /** In epoch milliseconds. 0 when this device was away shortly before. */
  since: number
  digests: readonly string[]
}>

/** The last save of a draft, for as long as no server has confirmed it. */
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
    /** Digests of the text before the first of these unsaved versions, and of each version: any may be on the server. */
    versions?: readonly string[]
  }>

export type PendingDraft<Payload = PendingDraftPayload> = Readonly<{
  emailId: string
  accountId: string
  payload: Payload
  /** ISO text; null while a save may still be on its way. */
  failedAt: string | null
  /** When the first of these unsaved versions was written. */
  createdAt: string
}>

/** The message waits in the queue, so it has no `messageId` yet. */
export type QueuedSend = Readonly<{
  messageId: ''
  platform: string
  queued: true
  opId: string
  /** Until then the send can be taken back, in epoch milliseconds. Absent when it leaves at once. */
  undoUntil?: number
}>

/** A recipient that the server could not turn into an address. */
export type UnresolvedRecipient = Readonly<{
  /** As the user typed it. */
  value: string
  /** Addresses that the server suggests instead. */
  candidates?: readonly string[]
}>
