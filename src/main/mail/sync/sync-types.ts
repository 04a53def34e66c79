// The state of the sync engine, and what it takes, answers and announces. Every operation receives a `SyncContext`.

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
  /** The platform again. */
  type?: string
  folders?: Readonly<{ primary?: readonly FolderSnapshot[]; more?: readonly FolderSnapshot[] }>
  groups?: readonly Readonly<{ id: string; displayName: string; email: string }>[]
}>

/** Times are ISO text. A cursor moves only behind changes that are in the database. */
export type AccountSyncProgress = {
  accountId: string
  email: string
  platform: string
  /** The cursor of the whole account: a Gmail history id, or the delta link of an Outlook inbox. */
  historyId: string | null
  /** By folder id. */
  imapFolderCursors?: Record<string, string>
  /** How far back the account's history aims. */
  targetDate: string
  /** Of the first page that held any mail; set once. */
  oldestSyncedDate: string | null
  backfillComplete: boolean
  lastOutlookPoll: string | null
  /** Running total of Outlook changes. */
  syncedCount: number
  /** By well-known folder key, as are the page tokens of unfinished walks. */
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
  /** Fetch the top of the folder now, however recent the last pull is. */
  force?: boolean
  /** Nobody waits for the result, so the run obeys back-offs. */
  background?: boolean
  /** Run however recent the last pull is, without forcing. */
  bypassThrottle?: boolean
  /** A run that has already begun cannot hold the changes that the caller has heard of. */
  rerunAfterInFlight?: boolean
}>

export type SyncFailure = Readonly<{ ok: false; reason: string }>

export type SyncResult =
  | Readonly<{ ok: true; kind: 'initial' | 'refresh'; newThreadCount: number }>
  /** Without a count, the cache was rewritten outside the counted changes. */
  | Readonly<{ ok: true; kind: 'incremental'; changeCount?: number }>
  | Readonly<{ ok: true; kind: 'throttled'; throttleKind: 'recent_pull' | 'backoff' }>
  | SyncFailure

export type PendingRun = Readonly<{ result: Promise<SyncResult>; lease: AccountLease }>

export type IncrementalPass = Readonly<{
  /** No request was made, because the account is in a back-off. */
  throttled: boolean
  /** Null when the cache was rewritten outside the counted changes. */
  changes: number | null
  /** The pass saved what it had reached, and still counts as failed. Its back-off is already armed. */
  failure?: SyncFailure
}>

/** What a change makes of an older record of its message. Null when that record must not be written. */
export type FeedRevision = (email: ParsedEmail) => ParsedEmail | null

export type FolderRef = Readonly<{ accountId: string; folderId: string }>

/** The lease is that of the call which asked for the run. */
export type FolderRun = FolderRef & Readonly<{ force: boolean; background: boolean; lease: AccountLease }>

export type NewEmailsEvent = Readonly<{
  accountId: string
  emails: readonly ParsedEmail[]
  /** Message ids by folder id. */
  byFolder: Readonly<Record<string, readonly string[]>>
  /** Without those that were merely written again. */
  newlyAddedIds: readonly string[]
  /** When the run of the change feed began that has told of them. Absent for a folder's page. */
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
  /** An IMAP server does not have the folder any more. */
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

/** Installed by the mailbox service and the operation queue. */
export type SyncHooks = {
  onSendConfirmCandidates?: (candidates: SendConfirmCandidates) => unknown
  /** The message left a folder and still exists elsewhere. */
  onEmailUnmappedNotify?: (emailId: string, accountId: string, folderId: string) => unknown
  onEmailHardDeleted?: (emailId: string, accountId: string | null) => unknown
  /** Awaited before the news of a feed that knows all until `askedAt` are written, so it must not wait for a sync. */
  beforeFeedNews?: (accountId: string, askedAt: number, news: readonly MailNews[]) => Promise<void>
  /** Awaited before a message is deleted as a feed tells, so it must not wait for a sync either. */
  beforeDeletion?: (emailId: string, accountId: string) => Promise<void>
  /** A row really disappeared. With what it held, if it was the message of a Gmail draft. */
  onEmailRemovedNotify?: (emailId: string, accountId: string | null, draft: EmailRow | null) => unknown
}

type Widened<Value> = Value extends number
  ? number
  : Value extends readonly number[]
    ? readonly number[]
    : Value

export type SyncConfig = { readonly [Key in keyof typeof SYNC_CONFIG]: Widened<(typeof SYNC_CONFIG)[Key]> }

/** Times are epoch milliseconds. A folder key is the account id and the folder id, joined by "|". */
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

  /** By folder key and mode: when the last real pull ended. */
  readonly lastUpdateFolderAt: Map<string, Readonly<{ endedAt: number; lease: AccountLease }>>
  /** By writer key: the run, and the one follow-up that waits for it. */
  readonly updateFolderInFlight: Map<string, PendingRun>
  readonly updateFolderRerun: Map<string, PendingRun>
  /** The runs that a loss of the network may have cut off. Their failure says nothing about the network that is back. */
  readonly cutOffRuns: WeakSet<PendingRun>
  /** By account: the back-off of background runs after transport failures. */
  readonly imapRetry: Map<string, Readonly<{ failures: number; retryAt: number }>>
  /** By account: how many failures were outages of the provider. A run during which it rises is no recovery. */
  readonly outagesNoted: Map<string, number>
  /** By account: how long a recovery of its cursor has to wait. */
  readonly resyncStorms: Map<string, Readonly<{ sinceMs: number; backoffMs: number }>>

  /** By folder key: the last bootstrap that ended without a cursor, how many did in a row, and whether that was reported. */
  readonly firstPageNoTokenAt: Map<string, number>
  readonly noTokenStreak: Map<string, number>
  readonly noTokenLoopReported: Set<string>

  /** By account and thread: when the user woke the conversation on this device. */
  readonly unsnoozedAt: Map<string, number>

  /** By account; the inner keys are well-known folder keys. */
  readonly outlookDeltaState: Map<string, { lastPolledAt: Record<string, number> }>
  readonly deltaDueNow: Map<string, Set<string>>
  /** By account: how often a folder's first page has asked the change feed to stay behind it. */
  readonly feedHolds: Map<string, number>
  /** By message that has moved here and could not be read: the run that has tried. The next one tries it again. */
  readonly missedMoves: Map<string, Readonly<{ accountId: string }>>
  /** By Outlook account: the changed drafts whose text could not be read. The next tick tries it again. */
  readonly missedDrafts: Map<string, readonly string[]>
  /** By folder key: Outlook mail that was told without the rest and could not be read. The next page tries it again. */
  readonly missedFragments: Map<string, readonly string[]>
  /** By message: when the run began in which the change feed has last named it. */
  readonly feedNews: Map<string, number>
  /** By Outlook message: where a change of the user has last put it. */
  readonly userMoves: Map<string, Readonly<{ folderId: string; movedAt: number }>>
  /** By message: the folder that it has left, as the change feed told while a move of the user was on its way. */
  readonly heldDepartures: Map<string, FolderRef>
  /** By IMAP message: the folder that the user has moved it into, whose change feed may not have listed it yet. */
  readonly imapArrivals: Map<string, FolderRef>
  /** New mail that was stored before the change feed has told of it. It is announced when the feed does. */
  readonly unannouncedArrivals: Set<string>
  /** For each page that is on its way: what the change feed has told meanwhile, by message id. */
  readonly feedWatches: Set<Map<string, FeedRevision[]>>
  /** By account: the last retry of the folders without a delta link. */
  readonly outlookFailedDeltaRetryAt: Map<string, number>
}
