// The state of the sync engine, and what it takes, returns and announces. Every operation receives a `SyncContext`.

import type { EmailApiService } from '#main/mail-api/email-api-service.ts'
import type { ParsedEmail } from '#main/mail-api/wire/message.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { MailNews } from '#shared/types/op-queue.ts'
import type { SqliteStorageProxy } from '../database/store-proxies.ts'
import type { SYNC_CONFIG } from '../tuning.ts'
import type { AccountLease } from './cache/account-leases.ts'
import type { EmailCache } from './cache/email-cache.ts'
import type { RateLimitGate } from './rate-limit-gate.ts'

export type { AccountLease }

export type FolderSnapshot = Readonly<{
  id: string
  name: string
  well_known_name?: string | null
  children?: readonly FolderSnapshot[]
}>

/** An account of the server's latest list. */
export type AccountSnapshot = Readonly<{
  id: string
  email: string
  platform: string
  /** The same value as `platform`. */
  type?: string
  folders?: Readonly<{ primary?: readonly FolderSnapshot[]; more?: readonly FolderSnapshot[] }>
  groups?: readonly Readonly<{ id: string; displayName: string; email: string }>[]
}>

/** How far an account is synced. Times are ISO text. A cursor moves only behind changes that are in the database. */
export type AccountSyncProgress = {
  accountId: string
  email: string
  platform: string
  /** The cursor of the whole account: a Gmail history id, or the delta link of an Outlook inbox. */
  historyId: string | null
  /** Maps a folder to its cursor. */
  imapFolderCursors?: Record<string, string>
  /** How far back the account's history aims. */
  targetDate: string
  /** Date of the oldest message in the first page that held any mail; set once. */
  oldestSyncedDate: string | null
  backfillComplete: boolean
  lastOutlookPoll: string | null
  /** Running total of Outlook changes. */
  syncedCount: number
  /** Keyed by well-known folder keys, as are the page tokens of unfinished walks. */
  folderDeltaLinks?: Record<string, string>
  outlookDeltaPageTokens?: Record<string, string>
  /** Well-known keys of the folders that got no delta link. */
  outlookFailedDeltaFolders?: string[]
  lastIncrementalSyncAt?: string | null
  lastIncrementalChangesCount?: number | null
  totalIncrementalSyncs?: number
  lastSyncedAt?: string | null
  lastReconcileAt?: string | null
}

/** The part of the engine's state that outlives a restart. */
export type OfflineSyncState = {
  /** "idle", or "cleanup" while expired mail is deleted. */
  phase: string
  initialSync: {
    isComplete: boolean
    startedAt: string | null
    completedAt: string | null
    targetDays: number
    accounts: Record<string, AccountSyncProgress>
  }
  lastIncrementalSync: string | null
  stats: { totalEmailsSynced: number; totalBodiesSynced: number; storageUsed: number }
}

export type UpdateFolderOptions = Readonly<{
  /** Fetches the top of the folder now, however recent the last pull is. */
  force?: boolean
  /** Nobody waits for the result, so the run obeys back-offs. */
  background?: boolean
  /** Runs however recent the last pull is, without forcing. */
  bypassThrottle?: boolean
  /**
   * Runs once more after a run that has already begun: that one cannot hold the changes that the caller has heard of.
   */
  rerunAfterInFlight?: boolean
}>

export type SyncFailure = Readonly<{ ok: false; reason: string }>

export type SyncResult =
  | Readonly<{ ok: true; kind: 'initial' | 'refresh'; newThreadCount: number }>
  /** Without a `changeCount`, the cache was rewritten outside the counted changes. */
  | Readonly<{ ok: true; kind: 'incremental'; changeCount?: number }>
  | Readonly<{ ok: true; kind: 'throttled'; throttleKind: 'recent_pull' | 'backoff' }>
  | SyncFailure

export type PendingRun = Readonly<{ result: Promise<SyncResult>; lease: AccountLease }>

export type IncrementalPass = Readonly<{
  /** True when no request was made, because the account is in a back-off. */
  throttled: boolean
  /** Null when the cache was rewritten outside the counted changes. */
  changes: number | null
  /** Set when the pass has saved what it had reached, and still counts as failed. Its back-off has already begun. */
  failure?: SyncFailure
}>

/** What a change makes of an older record of its message. Null when that record must not be written. */
export type FeedRevision = (email: ParsedEmail) => ParsedEmail | null

export type FolderRef = Readonly<{ accountId: string; folderId: string }>

/** One run for a folder. The lease is that of the call which asked for it. */
export type FolderRun = FolderRef & Readonly<{ force: boolean; background: boolean; lease: AccountLease }>

export type NewEmailsEvent = Readonly<{
  accountId: string
  emails: readonly ParsedEmail[]
  /** Maps a folder to the ids of its messages. */
  byFolder: Readonly<Record<string, readonly string[]>>
  /** Ids of the new messages, without those that were merely written again. */
  newlyAddedIds: readonly string[]
  /** When the run of the change feed began that has reported the messages. Absent for a folder's page. */
  askedAt?: number
}>

export type SyncLogEntry = Readonly<{
  timestamp: string
  level: 'debug' | 'info' | 'success' | 'warn' | 'error'
  message: string
  data: Readonly<Record<string, unknown>> | null
}>

export type ReconcileReason = 'history_expired' | 'delta_expired'

export type SyncEvents = Readonly<{
  folderSyncStarted: FolderRef
  /** `ok` only after a pass that reached the server. Without a `changeCount`, assume that something changed. */
  folderSyncCompleted: FolderRef & Readonly<{ ok: boolean; newThreadCount?: number; changeCount?: number }>
  /** Emitted when an IMAP server no longer has the folder. */
  folderVanished: FolderRef
  complete: Readonly<{ phase: 'incremental'; accountId: string }>
  bootstrapComplete: FolderRef & Readonly<{ oldestEmailDateMs: number | null }>
  topNPageWritten: FolderRef
  newEmails: NewEmailsEvent
  snoozeAckDownlinkApplied: Readonly<{ accountId: string; count: number }>
  snoozeResurfaced: Readonly<{ accountId: string; threadIds: readonly string[] }>
  bodiesLoaded: Readonly<{ accountId: string; emailIds: readonly string[]; hasInvitation: boolean }>
  cleanup: Readonly<{ deleted: number }>
  reconcileRequested: Readonly<{ accountId: string; reason: ReconcileReason }>
  log: SyncLogEntry
}>

export type SyncListener<Name extends keyof SyncEvents> = (payload: SyncEvents[Name]) => unknown

export type SendConfirmCandidates = Awaited<ReturnType<SqliteStorageProxy['listSendConfirmCandidates']>>

/** Functions that the mailbox service and the operation queue install. */
export type SyncHooks = {
  onSendConfirmCandidates?: (candidates: SendConfirmCandidates) => unknown
  /** Called when a message has left a folder and still exists elsewhere. */
  onEmailUnmappedNotify?: (emailId: string, accountId: string, folderId: string) => unknown
  onEmailHardDeleted?: (emailId: string, accountId: string | null) => unknown
  /** Awaited before the news of a feed is written, which knows all until `askedAt`. It must not wait for a sync. */
  beforeFeedNews?: (accountId: string, askedAt: number, news: readonly MailNews[]) => Promise<void>
  /** Awaited before a message is deleted because of a feed, so it must not wait for a sync either. */
  beforeDeletion?: (emailId: string, accountId: string) => Promise<void>
  /** Called when a row has really disappeared. `draft` is what it held, if it was the message of a Gmail draft. */
  onEmailRemovedNotify?: (emailId: string, accountId: string | null, draft: EmailRow | null) => unknown
}

type Widened<Value> = Value extends number
  ? number
  : Value extends readonly number[]
    ? readonly number[]
    : Value

export type SyncConfig = { readonly [Key in keyof typeof SYNC_CONFIG]: Widened<(typeof SYNC_CONFIG)[Key]> }

/**
 * The state of the sync engine. Times are epoch milliseconds. A folder key is the account id and the folder id, joined
 * by "|".
 */
export type SyncContext = {
  readonly storage: SqliteStorageProxy
  readonly emailApi: EmailApiService
  readonly cache: EmailCache
  readonly rateLimitGate: RateLimitGate | undefined
  /** The folder that the user is viewing. */
  readonly getActiveFolder: () => FolderRef | null
  readonly config: SyncConfig
  readonly now: () => number
  readonly delay: (ms: number) => Promise<void>
  /** Aborted when the mailbox closes. */
  readonly closing: AbortController

  state: OfflineSyncState
  mailboxAccounts: readonly AccountSnapshot[]
  hooks: SyncHooks
  listeners: { readonly [Name in keyof SyncEvents]?: readonly SyncListener<Name>[] }
  readonly syncLogs: SyncLogEntry[]

  /** Maps a folder key and mode to the end of the last real pull. */
  readonly lastUpdateFolderAt: Map<string, Readonly<{ endedAt: number; lease: AccountLease }>>
  /** Maps a writer key to its run, and below to the one follow-up that waits for it. */
  readonly updateFolderInFlight: Map<string, PendingRun>
  readonly updateFolderRerun: Map<string, PendingRun>
  /** Runs that a loss of the network may have cut off. Their failure says nothing about the network that is back. */
  readonly cutOffRuns: WeakSet<PendingRun>
  /** Maps an account to the back-off of its background runs after transport failures. */
  readonly imapRetry: Map<string, Readonly<{ failures: number; retryAt: number }>>
  /**
   * Counts the failures of each account that were outages of the provider. A run during which the count rises is no
   * recovery.
   */
  readonly outagesNoted: Map<string, number>
  /** Maps an account to the time that a recovery of its cursor has to wait. */
  readonly resyncStorms: Map<string, Readonly<{ sinceMs: number; backoffMs: number }>>

  /**
   * Keyed by folder key: the last bootstrap that ended without a cursor, how many did in a row, and whether that was
   * reported.
   */
  readonly firstPageNoTokenAt: Map<string, number>
  readonly noTokenStreak: Map<string, number>
  readonly noTokenLoopReported: Set<string>

  /** Maps an account and conversation to the time when the user woke it on this device. */
  readonly unsnoozedAt: Map<string, number>

  /** Keyed by account; the inner keys are well-known folder keys. */
  readonly outlookDeltaState: Map<string, { lastPolledAt: Record<string, number> }>
  readonly deltaDueNow: Map<string, Set<string>>
  /** Counts for each account how often a folder's first page has asked the change feed to stay behind it. */
  readonly feedHolds: Map<string, number>
  /**
   * Maps a message that has moved here and could not be read to the run that has tried. The next run tries it again.
   */
  readonly missedMoves: Map<string, Readonly<{ accountId: string }>>
  /** Maps an Outlook account to the changed drafts whose text could not be read. The next tick tries it again. */
  readonly missedDrafts: Map<string, readonly string[]>
  /**
   * Maps a folder key to the Outlook mail that was reported in part and could not be read. The next page tries it
   * again.
   */
  readonly missedFragments: Map<string, readonly string[]>
  /** Maps a message to the start of the run in which the change feed has last named it. */
  readonly feedNews: Map<string, number>
  /** Maps an Outlook message to the folder into which the user has last moved it. */
  readonly userMoves: Map<string, Readonly<{ folderId: string; movedAt: number }>>
  /**
   * Maps a message to the folder that it has left, as the change feed reported while a move of the user was on its way.
   */
  readonly heldDepartures: Map<string, FolderRef>
  /**
   * Maps an IMAP message to the folder into which the user has moved it, whose change feed may not have listed it yet.
   */
  readonly imapArrivals: Map<string, FolderRef>
  /** New mail that was stored before the change feed has reported it. It is announced when the feed does. */
  readonly unannouncedArrivals: Set<string>
  /** For each page that is on its way, what the change feed has reported meanwhile, by message id. */
  readonly feedWatches: Set<Map<string, FeedRevision[]>>
  /** Maps an account to the last retry of its folders without a delta link. */
  readonly outlookFailedDeltaRetryAt: Map<string, number>
}
