import type { AuthBlockReason, SendAsIdentity } from './account.ts'
import type { ComposeEmailData, UnresolvedRecipient } from './compose.ts'
import type { OpApply, OpType, RemovalKind } from './op-kinds.ts'

/**
 * A message that a change feed has named. The folder is given when the news can be older than the server's
 * last answer.
 */
export type MailNews = Readonly<{ emailId: string; folderId?: string }>

/**
 * Status of a queued change. A confirmed one still covers the cached mail for a while, since an answer that
 * the server gave earlier may arrive late.
 */
export type OpStatus = 'queued' | 'running' | 'confirmed' | 'dead'

/** A message that got a new id. The id of an IMAP message contains its folder, so each move changes it. */
export type ImapMessageMove = Readonly<{ oldId: string; newId: string }>

/**
 * Recorded before a move on a server that moves by copying and deleting: the target folder and its next UID.
 * A copy that an interrupted attempt has left there has this UID or a higher one.
 */
export type CopyAttempt = Readonly<{ folder: string; validity: number; uidNext: number }>

export type OpPayload<Type extends OpType = OpType> = Readonly<{
  apply: OpApply[Type]
  sourceFolder?: string
  /**
   * For a move that has replaced others, the source of the first one, where the server still has the
   * message. Null if it had none.
   */
  firstSourceFolder?: string | null
  accountEmail?: string
  /** Set while the server has not yet given this draft its final id. */
  provisional?: true
  /** Id of the removal that this change undoes. */
  undoOf?: string
  /** Set when the change waits for the earlier steps of the same undo. */
  undoAfter?: true
  silentSuccess?: true
  /** Set when the user did not make the change, so that nobody waits for it. */
  silentFailure?: true
  /** Set when an earlier attempt may have reached the server. */
  maybeApplied?: true
  /** For a move in an IMAP account, recorded just before its copy. */
  copyAttempt?: CopyAttempt
  /** For a conversation, the date of its newest message on this device when the user made the change. */
  newestKnown?: number
  /** For a conversation that has left its folder without the mail that came after this time. */
  seenUpTo?: number
  /** Messages to mark unread again once their folder is marked as read. */
  unseenIds?: readonly string[]
  /** Set when the change was undone while it was on its way, so that it no longer hides anything. */
  retired?: true
  destinationFolderId?: string
  /** When the user has retried the change after it had failed for good. */
  triedAgainAt?: number
  todoId?: string | undefined
}>

/** A change as it is stored in the queue. */
export type QueuedOp = Readonly<{
  id: string
  emailId: string | null
  accountId: string
  opType: OpType
  /** An `OpPayload` as JSON. */
  payloadJson: string
  status: OpStatus
  attemptCount: number
  lastError: string | null
  lastErrorCode: string | null
  /** Epoch milliseconds, as are all times here. */
  createdAt: number
  nextRetryAt: number | null
}>

type NewOp<Type extends OpType> = Readonly<{
  accountId: string
  /** Null for changes of a conversation or a folder, and for a message that was never saved as a draft. */
  emailId: string | null
  opType: Type
  apply: OpApply[Type]
  /** The folder in which the message or conversation is hidden while the change waits. */
  sourceFolder?: string
  /** The target folder when it follows from the account, as for an archive. */
  impliedTarget?: string | null
  /** For changes of a whole conversation. */
  threadId?: string
  accountEmail?: string
  provisional?: boolean
  silentSuccess?: boolean
  silentFailure?: boolean
  /**
   * Makes this a step of an undo. With `after` it waits until the earlier steps are done. `isSecondMove`
   * marks the undo of a move, which is itself a move.
   */
  undoOf?: Readonly<{ opId: string; createdAt: number; after?: boolean; isSecondMove?: boolean }>
  initialAttemptCount?: number
  /** Holds the change back until this time, so that it can still be undone. */
  initialNextRetryAt?: number
  /** What the server has already. When it equals the change, there is nothing to do. */
  serverCurrent?: object
  /** A to-do that is completed with the change. */
  todoId?: string | undefined
}>

/** A change that the user makes. */
export type EnqueueInput = { [Type in OpType]: NewOp<Type> }[OpType]

export type DraftSaveInput = NewOp<'draft-upsert'> & Readonly<{ emailId: string }>

export type EnqueueResult = Readonly<{
  /** Empty when there was nothing to do. */
  opId: string
  /** How many waiting changes this one has replaced. */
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

/** A removal that the user undoes. */
export type UndoTarget = Readonly<{
  opId: string
  /** The changes that bring the mail back once the server has moved it. Null when none can. */
  reverses: readonly EnqueueInput[] | null
  /** Set when the removal has left the queue, but has reached the server or may have. */
  reverseIfMissing: boolean
  /**
   * Set when the provider reported a failure but may have moved the mail first. The queue does not know
   * that.
   */
  isUncertain?: boolean
  restore?: UndoRestoreRequest
}>

export type UndoOutcome = Readonly<{
  opId: string
  /** The queued removal as it was. */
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

/**
 * Undoes removals by the ids that they returned. A restore folder is the one that the user was looking at.
 */
export type UndoRemovalRequest = Readonly<{
  kind: RemovalKind
  opIds: readonly string[]
  source?: string
  items?: readonly Readonly<{ emailId: string; restoreFolderId?: string | null }>[]
  thread?: Readonly<{ threadId: string; restoreFolderId?: string | null }>
}>

export type UndoRemovalResult = Readonly<{
  /** Whether none has failed. */
  ok: boolean
  /** Null when there was nothing to undo. */
  path: 'discard' | 'reverse' | 'mixed' | 'failed' | null
  /** Removals cancelled on the device, or refused by the server. */
  discarded: number
  reversed: number
}>

/**
 * Error of a message that was not sent before its account was closed or removed, mostly together with its
 * draft.
 */
export const ACCOUNT_DISCONNECTED = 'account_disconnected'

/** Error of a change whose attempts have all failed, though the server never refused it for good. */
export const RETRY_EXHAUSTED = 'retry-exhausted'

/** Error of a change that nobody has tried to send within a day. */
export const NEVER_TRIED = 'timeout-no-network'

/** Whether an earlier attempt may have reached the server. True also for a payload that can't be read. */
export const isMaybeApplied = ({ payloadJson }: Pick<QueuedOp, 'payloadJson'>): boolean => {
  try {
    return (JSON.parse(payloadJson) as OpPayload).maybeApplied === true
  } catch {
    return true
  }
}

export type NetworkState = 'unknown' | 'online' | 'degraded' | 'recovering' | 'offline'

/** Counts for all accounts. Pending changes wait or are on their way. */
export type OpsQueueSummary = Readonly<{ pending: number; dead: number }>

export type OpErrorClass = 'gone' | 'auth' | 'conflict' | 'invalid' | 'rate' | 'reject'

/** What a server says about a send that it refuses. */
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

/** A queued change as the outbox shows it. */
export type OutboxEntry = Omit<QueuedOp, 'payloadJson'> &
  Readonly<{
    /** Empty when the account is not registered. */
    accountEmail: string
    errorClass: null
    /** Changes that share this key go out in one request. */
    coalesceKey: string
    /** This and the following fields are only set for a row that contains a message. */
    subject?: string
    from?: string
    fromIdentitySource?: ComposeEmailData['fromIdentitySource']
    groupKind?: ComposeEmailData['groupKind']
    attemptedFromAddress?: string | null
    /** Set when the answer to an attempt was lost. */
    mayHaveLeft?: boolean
  }>

export type SendSuccess = Readonly<{
  opId: string
  emailId: string | null
  subject: string
  /** Names of the files that are missing in the sent message. An unnamed file is an empty text. */
  missingFiles?: readonly string[] | undefined
}>

export type SendFailure = SendSuccess &
  SendRecovery &
  Readonly<{
    errorClass: OpErrorClass
    message: string
    code?: string
    /**
     * Set when the message's account is gone: the address of the account that now has the text as a draft.
     */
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

/** State of a draft, for the composer's save indicator. */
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

/** Tells that several clicks were merged into one change. */
export type OpsReductionHint = Readonly<{
  accountId: string
  emailId: string
  opType: OpType
  mergedCount: number
}>
