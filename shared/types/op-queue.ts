import type { AuthBlockReason, SendAsIdentity } from './account.ts'
import type { ComposeEmailData, UnresolvedRecipient } from './compose.ts'
import type { OpApply, OpType, RemovalKind } from './op-kinds.ts'

/** What a change feed has named. The folder is given where the news can be older than the server's last answer. */
export type MailNews = Readonly<{ emailId: string; folderId?: string }>

/** A confirmed change still lies over the cached mail for a while: an answer that the server gave earlier may arrive late. */
export type OpStatus = 'queued' | 'running' | 'confirmed' | 'dead'

/** The id of an IMAP message names its place, so each move gives it a new one. */
export type ImapMessageMove = Readonly<{ oldId: string; newId: string }>

/**
 * Where a server moves by copying and deleting: the folder of the copy, and its end from before. What an interrupted
 * attempt has copied has this UID or a higher one.
 */
export type CopyAttempt = Readonly<{ folder: string; validity: number; uidNext: number }>

export type OpPayload<Type extends OpType = OpType> = Readonly<{
  apply: OpApply[Type]
  sourceFolder?: string
  /** Of a move that has replaced others: the source of the first, where the server has the message. Null if it had none. */
  firstSourceFolder?: string | null
  accountEmail?: string
  /** The server has not yet given this draft its final identity. */
  provisional?: true
  /** The id of the removal that this change takes back. */
  undoOf?: string
  /** Waits until the earlier steps of the same undo are done. */
  undoAfter?: true
  silentSuccess?: true
  /** Not made by the user: nobody waits for it. */
  silentFailure?: true
  /** An earlier attempt may have reached the server. */
  maybeApplied?: true
  /** Of a move in an IMAP mailbox, from the moment before its copy. */
  copyAttempt?: CopyAttempt
  /** Of a conversation: the date of its newest message that was on this device when the user made the change. */
  newestKnown?: number
  /** Of a conversation that has left without the mail that came after this time. */
  seenUpTo?: number
  /** To be unread again once their folder is marked as read. */
  unseenIds?: readonly string[]
  /** Taken back while it was on its way: it no longer hides anything. */
  retired?: true
  destinationFolderId?: string
  /** When the user has tried it again after it had failed for good. */
  triedAgainAt?: number
  todoId?: string | undefined
}>

/** A change as it waits in the database. */
export type QueuedOp = Readonly<{
  id: string
  emailId: string | null
  accountId: string
  opType: OpType
  /** An `OpPayload` as stored. */
  payloadJson: string
  status: OpStatus
  attemptCount: number
  lastError: string | null
  lastErrorCode: string | null
  /** Epoch milliseconds, as all times here. */
  createdAt: number
  nextRetryAt: number | null
}>

type NewOp<Type extends OpType> = Readonly<{
  accountId: string
  /** Null for changes of a conversation or a folder, and for a message that was never saved as a draft. */
  emailId: string | null
  opType: Type
  apply: OpApply[Type]
  /** While the change waits, the message or conversation is hidden there. */
  sourceFolder?: string
  /** Where the mail goes when only the account tells, as for an archive. */
  impliedTarget?: string | null
  /** For changes of a whole conversation. */
  threadId?: string
  accountEmail?: string
  provisional?: boolean
  silentSuccess?: boolean
  silentFailure?: boolean
  /** Makes this a step of an undo. Later steps wait until the earlier ones are done. That of a move is a second move. */
  undoOf?: Readonly<{ opId: string; createdAt: number; after?: boolean; isSecondMove?: boolean }>
  initialAttemptCount?: number
  /** Holds the change back until then, so that it can still be taken back. */
  initialNextRetryAt?: number
  /** What the server holds already. When the change wants just that, there is nothing to do. */
  serverCurrent?: object
  /** A to-do that counts as done with the change. */
  todoId?: string | undefined
}>

/** A change that the user makes. */
export type EnqueueInput = { [Type in OpType]: NewOp<Type> }[OpType]

export type DraftSaveInput = NewOp<'draft-upsert'> & Readonly<{ emailId: string }>

export type EnqueueResult = Readonly<{
  /** Empty when there was nothing to do. */
  opId: string
  /** How many waiting changes it has replaced. */
  mergedCount: number
  cancelOut: boolean
}>

/** A folder that is being marked as read, up to the newest message that the user could see. */
export type ActiveFolderRead = Readonly<{
  folderId: string
  watermarkDateTs: number
  clickedAt: number | null
}>

/** Messages, or a conversation, that an undo puts back into a folder of the cache. */
export type UndoRestoreRequest = Readonly<{ accountId: string; folderId: string }> &
  (Readonly<{ emailIds: readonly string[] }> | Readonly<{ threadId: string }>)

/** By how much a message changes the unread count of a folder. */
export type UnreadChange = Readonly<{ emailId: string; accountId: string; folderId: string; unread: number }>

/** A removal that the user takes back. */
export type UndoTarget = Readonly<{
  opId: string
  /** What brings the mail back once the server has moved it. Null when nothing can. */
  reverses: readonly EnqueueInput[] | null
  /** The removal has left the queue, but is known to have reached the server, or may have. */
  reverseIfMissing: boolean
  /** The mail provider has failed at it, and may have made it first. Its row does not tell. */
  isUncertain?: boolean
  restore?: UndoRestoreRequest
}>

export type UndoOutcome = Readonly<{
  opId: string
  /** The removal as it was. */
  row: QueuedOp | null
}> &
  (
    | Readonly<{ outcome: 'discarded' | 'not_reversible' | 'missing' }>
    | Readonly<{
        outcome: 'reversed'
        reverseOps: readonly Readonly<{ opId: string; emailId: string | null }>[]
        restoreDelta: readonly UnreadChange[]
      }>
  )

/** Names removals by the ids that their action has answered. A restore folder is the one that the user was looking at. */
export type UndoRemovalRequest = Readonly<{
  kind: RemovalKind
  opIds: readonly string[]
  source?: string
  items?: readonly Readonly<{ emailId: string; restoreFolderId?: string | null }>[]
  thread?: Readonly<{ threadId: string; restoreFolderId?: string | null }>
}>

export type UndoRemovalResult = Readonly<{
  /** None has failed. */
  ok: boolean
  /** Null when there was nothing to undo. */
  path: 'discard' | 'reverse' | 'mixed' | 'failed' | null
  /** Cancelled on the device, or refused by the server. */
  discarded: number
  reversed: number
}>

/** The last error of a message that was not sent when its mailbox closed or went, mostly together with its draft. */
export const ACCOUNT_DISCONNECTED = 'account_disconnected'

/** The last error of a change that no attempt has brought to its server, though none was refused for good. */
export const RETRY_EXHAUSTED = 'retry-exhausted'

/** The last error of a change that nobody has tried to send within a day. */
export const NEVER_TRIED = 'timeout-no-network'

/** Whether an earlier attempt may have reached the server. Nobody knows for a payload that cannot be read. */
export const isMaybeApplied = ({ payloadJson }: Pick<QueuedOp, 'payloadJson'>): boolean => {
  try {
    return (JSON.parse(payloadJson) as OpPayload).maybeApplied === true
  } catch {
    return true
  }
}

export type NetworkState = 'unknown' | 'online' | 'degraded' | 'recovering' | 'offline'

/** Of all accounts. Pending are the changes that wait or are on their way. */
export type OpsQueueSummary = Readonly<{ pending: number; dead: number }>

export type OpErrorClass = 'gone' | 'auth' | 'conflict' | 'invalid' | 'rate' | 'reject'

/** What a server tells about a send that it refuses. */
export type RefusalDetails = Readonly<{
  code?: string
  fromIdentitySource?: SendAsIdentity['source'] | 'unknown'
  groupKind?: SendAsIdentity['groupKind'] | null
  attemptedFromAddress?: string | null
  recommendedClientAction?: string | null
  retryable?: boolean
  unresolvedRecipients?: readonly UnresolvedRecipient[]
}>

/** Why a send has failed, and the ways out that the user can be offered. */
export type SendRecovery = Omit<RefusalDetails, 'code'> &
  Readonly<{
    canResendFromOwnAddress: boolean
    canPostToGroupConversation: boolean
    attachmentsUnsupportedForGroupReply: boolean
  }>

/** The ways out for a send whose sender address was refused. */
export type SendAsRecoveryAction = 'resend_from_primary' | 'post_to_group_conversation'

/** A row of the queue as the outbox shows it. */
export type OutboxEntry = Omit<QueuedOp, 'payloadJson'> &
  Readonly<{
    /** Empty when the account is not registered. */
    accountEmail: string
    errorClass: null
    /** Rows that share it travel in one request. */
    coalesceKey: string
    /** These six only for a row that holds a message. */
    subject?: string
    from?: string
    fromIdentitySource?: ComposeEmailData['fromIdentitySource']
    groupKind?: ComposeEmailData['groupKind']
    attemptedFromAddress?: string | null
    /** The answer to an attempt was lost. */
    mayHaveLeft?: boolean
  }>

export type SendSuccess = Readonly<{
  opId: string
  emailId: string | null
  subject: string
  /** The names of the files without which it has left. An unnamed one is an empty text. */
  missingFiles?: readonly string[] | undefined
}>

export type SendFailure = SendSuccess &
  SendRecovery &
  Readonly<{
    errorClass: OpErrorClass
    message: string
    code?: string
    /** Its mailbox has gone. The text is a draft of the mailbox with this address now. */
    keptIn?: string | undefined
  }>

/** What has failed for good in one pass over an account's queue. */
export type OpsDrainSummary = Readonly<{
  accountId: string
  groups: readonly Readonly<{ opType: OpType; errorClass: OpErrorClass; count: number }>[]
  sendFailures: readonly SendFailure[]
}>

export type OpsDrainSuccess = Readonly<{
  accountId: string
  groups: readonly Readonly<{ opType: OpType; count: number }>[]
  sendSuccesses: readonly SendSuccess[]
}>

/** For the composer's save indicator. */
export type DraftSyncState = Readonly<{
  accountId: string
  emailId: string
  state: 'queued' | 'running' | 'saved' | 'failed'
  /** Only with "failed". */
  errorClass?: OpErrorClass
}>

export type OpsReauthNotice = Readonly<{
  accountId: string
  email: string
  lastErrorAt: number
  reason: string
  blockReason: AuthBlockReason
}>

/** So many clicks have become one change. */
export type OpsReductionHint = Readonly<{
  accountId: string
  emailId: string
  opType: OpType
  mergedCount: number
}>
