// The state of the mailbox service. It lives as long as the process; every operation receives it first.

import { EventEmitter } from 'node:events'
import { type Clock, SingleTimer, systemClock } from '#main/foundation/clock.ts'
import { oneAtATime } from '#main/foundation/one-at-a-time.ts'
import type { UserConfigStore } from '#main/foundation/user-config/store.ts'
import type { EmailApiService } from '#main/mail-api/email-api-service.ts'
import type { SendToAllWindows } from '#shared/bridge/tables.ts'
import type { Account, Folder } from '#shared/types/account.ts'
import type { RemovalConfirmState } from '#shared/types/account-removal.ts'
import type { CalendarInvitation } from '#shared/types/email.ts'
import type { Log } from '#shared/types/log.ts'
import type { ImapMessageMove } from '#shared/types/op-queue.ts'
import type { ScheduledEmail } from '#shared/types/scheduled-email.ts'
import type { SnoozedPage } from '#shared/types/snooze.ts'
import type {
  CalendarStorageProxy,
  OpQueueStorageProxy,
  SegmentStoreProxy,
  SqliteStorageProxy,
} from '../database/store-proxies.ts'
import type { DbWorkerClient, DbWorkerClientOptions } from '../database/worker-client.ts'
import type { NetworkProbe } from '../ops/network/network-gate.ts'
import type { OpsService } from '../ops/ops-service.ts'
import type { AttachmentDiskCache } from '../sync/cache/attachment-cache.ts'
import type { EmailCache } from '../sync/cache/email-cache.ts'
import type { SignatureCacheStore } from '../sync/cache/signature-cache.ts'
import type { CoalescedRefresh } from '../sync/coalesced-refresh.ts'
import type { LongPollOptions, LongPollService } from '../sync/live/long-poll.ts'
import type { MailScheduler } from '../sync/live/mail-scheduler.ts'
import type { SchedulerTimers } from '../sync/live/scheduled-task.ts'
import type { BodyPrefetchWorker } from '../sync/prefetch/body-prefetch.ts'
import type { PrefetchPace } from '../sync/prefetch/prefetch-context.ts'
import type { RateLimitGate } from '../sync/rate-limit-gate.ts'
import type { ReconcileService } from '../sync/repair/reconcile-service.ts'
import type { ViewportReconciler } from '../sync/repair/viewport-reconciler.ts'
import type { SyncManager } from '../sync/sync-manager.ts'
import type { FolderUnreadCorrections } from '../sync/unread-corrections.ts'
import type { AddingState, AddingSurroundings } from './accounts/adding/adding-state.ts'
import { createMailboxHintState, type MailboxHintState } from './accounts/hints/hint-state.ts'
import { type NotificationEvents, NotificationSyncState } from './notifications/notification-state.ts'
import { createSilentRefreshes, type SilentRefreshes } from './reading/silent-refresh.ts'
import { createUnreadState, type UnreadState } from './unread/unread-state.ts'

/** What the application hands to the service. */
export type MailboxSurroundings = Readonly<{
  api: EmailApiService
  sendToRenderers: SendToAllWindows
  config: UserConfigStore
  signatureCache: SignatureCacheStore
  /** The application opens this cache for the user. */
  attachmentCache: AttachmentDiskCache
  /** Called at each opening, because the environment can change between two sign-ins. */
  getDatabaseOptions: () => DbWorkerClientOptions
  addingSurroundings: AddingSurroundings
  bootProbe: NetworkProbe
  onBootTransportStall: (stallMs: number) => void
  isSendByDraftRevisionEnabled: () => boolean
  /** True for a developer's invitation that no server has seen: the answers to it stay on this device. */
  fakesInvitationAnswers?: boolean
  /** Tells the user that a message has bounced. `folderId` is the Drafts folder, where the message lies again. */
  notifySendFailed?: (
    notice: Readonly<Record<'subject' | 'emailId' | 'accountId' | 'folderId', string>>,
  ) => void
  /** Makes every window store what is being typed. Never rejects. */
  storeDrafts?: (reason: 'account_removal' | 'sign_out') => Promise<unknown>
  /** Called when this user's mail cannot be read or changed until the mailbox is opened again. */
  onDatabaseLost?: (userId: string) => void
  /** Puts the service's tag in front of each line. */
  log: Log
  now: () => number
  /** A clock that only goes forward, also when the system's clock is set back. */
  elapsedMs: () => number
  schedulerTimers?: SchedulerTimers
  silentRefreshClock?: Clock
  countPollClock?: Clock
  accountsClock?: Clock
  longPollOptions?: LongPollOptions
  prefetchPace?: PrefetchPace
}>

/** A count that is under way, and the one that all later callers share. */
type CountRun = { readonly inFlight: Promise<number | null>; followUp?: Promise<number | null> }

export type CreatedFolder = Readonly<{ folder: Folder; parentFolderId: string | null; createdAt: number }>

/** The services that each opening builds. All are null while no mailbox is open, and some while one opens or closes. */
type Collaborators = {
  dbWorker: DbWorkerClient | null
  storage: SqliteStorageProxy | null
  opQueueStorage: OpQueueStorageProxy | null
  segmentStore: SegmentStoreProxy | null
  calendarStorage: CalendarStorageProxy | null
  cache: EmailCache | null
  syncManager: SyncManager | null
  opsService: OpsService | null
  reconcileService: ReconcileService | null
  viewportReconciler: ViewportReconciler | null
  scheduler: MailScheduler | null
  longPollService: LongPollService | null
  bodyPrefetchWorker: BodyPrefetchWorker | null
}

/** The state that closing puts back to its first value. Times are epoch milliseconds. */
export const createSessionState = () => ({
  /** Null while no mailbox is open. Work that has waited drops its result when this has changed. */
  userId: null as string | null,

  /** When the mailbox was opened, the network last came back, or the computer last woke. */
  returnedAt: 0,

  /** When the accounts were last listed; 0 before the first success. */
  lastAccountsRefreshAt: 0,
  accountsRefreshFailureStreak: 0,
  accountsRefreshBackoffUntil: 0,
  accountsRefreshInFlight: null as Promise<readonly Account[]> | null,
  /** Maps an account to the holders of a lease that keeps it through a refresh. */
  accountsRefreshPreserveLeases: new Map<string, Set<symbol>>(),
  /** True when an account was just bound, so the next refresh may lift its block. */
  disconnectRecheckPending: false,
  /** The accounts in the server's last list; null before the first. */
  serverListedAccountIds: null as ReadonlySet<string> | null,
  /** The accounts whose sign-in the server's last list called lost. */
  serverSignedOutAccountIds: new Set() as ReadonlySet<string>,
  /** Maps an IMAP account to the time at which the server last signed in to it, as this session has seen. */
  imapValidatedAtSeen: new Map<string, string>(),
  /** Counts for each account how often it was asked for again since it has had no folders. */
  emptyFolderRefetchAttempts: new Map<string, number>(),
  /** This map and the next are keyed by `removalKeyOf`. */
  accountRemovalFlights: new Map<string, Promise<void>>(),
  unconfirmedAccountRemovals: new Map<string, Exclude<RemovalConfirmState, 'absent'>>(),
  /** Pairs of account and folder that were reported as foreign. */
  foreignFolderPairsSeen: new Set<string>(),
  /** Maps an account to the folders that were created on this device, and are in no list of the server yet. */
  recentlyCreatedFolders: new Map<string, CreatedFolder[]>(),

  /** The setting as the server has last told it. */
  unifiedCategoriesEnabled: false,

  /** Keyed by the kind of count and the account. */
  countRuns: new Map<string, CountRun>(),

  /** This map and the next are keyed by account. */
  snoozedProbeGates: new Map<string, CoalescedRefresh<SnoozedPage>>(),
  overdueSnoozesAskedAt: new Map<string, number>(),
  /**
   * Maps an account to the time at which its snoozes are next compared with the server's, on the clock of `elapsedMs`.
   */
  nextSnoozeRepairAt: new Map<string, number>(),
  /** Keyed by conversation. */
  absentSnoozesAsked: new Map<string, Readonly<{ atMs: number; waitMs: number }>>(),
  /** Accounts whose snoozes are being compared with the server's. */
  snoozeReconcileInFlight: new Set<string>(),
  /** Accounts whose change feed is being read for snoozed conversations. */
  firstSnoozeReadsInFlight: new Set<string>(),

  /**
   * Maps a message to the user's latest answer to its invitation, and the time at which it was stored, in epoch
   * milliseconds.
   */
  invitationAnswers: new Map<string, Readonly<{ at: number; calendarInvitation: CalendarInvitation }>>(),

  /** Maps an action to a scheduled send that may have been cancelled, while its text is in no draft yet. */
  unsettledCancels: new Map<string, Readonly<{ accountId: string; listed: ScheduledEmail }>>(),

  /** True once the first snapshot of notifications has arrived. */
  notificationStreamInitialized: false,
  /** Settles when the latest write of the notification settings has ended. Never rejects. */
  lastNotificationWrite: Promise.resolve() as Promise<unknown>,

  /** Runs the changes of the user's signatures one after another. */
  inSignatureTurn: oneAtATime(),
  signatureChangeCount: 0,

  /** Size of the database files; -1 until it is measured. */
  dbSizeBytesCached: -1,
})

export type MailboxContext = MailboxSurroundings &
  Collaborators &
  ReturnType<typeof createSessionState> & {
    readonly unreadCorrections: FolderUnreadCorrections
    readonly unread: UnreadState
    readonly adding: AddingState
    readonly silentRefreshes: SilentRefreshes
    readonly accountsClock: Clock
    readonly emptyFolderRefetchTimer: SingleTimer
    /** The service hands both in, because they stand on the accounts refresh, of which the recovery is a step. */
    readonly emptyFolderRecovery: Readonly<{
      refetchAccounts(): void
      enterFolder(accountId: string, folderId: string): void
    }>
    readonly notificationState: NotificationSyncState
    readonly notificationEvents: EventEmitter<NotificationEvents>
    /** Rises with each write, so that a read of the notification settings notices when one has overtaken it. */
    notificationSettingsWriteRevision: number
    hints: MailboxHintState
    /** Shared by the sync manager and the queue; new at each opening. */
    rateLimitGate: RateLimitGate
    /** All known accounts, in display order. */
    accounts: Map<string, Account>
    /** Aborted when closing begins, and while no mailbox is open. Ends the waits that would hold up the closing. */
    closing: AbortController
    /** Resolved once the stored accounts are known; null while no mailbox is open. */
    hydration: PromiseWithResolvers<void> | null
    startupCleanupTimer: NodeJS.Timeout | undefined
    onSyncManagerReady: (() => void) | null
    onImapMessagesMoved: ((moves: readonly ImapMessageMove[]) => void) | null
    onTodoChangeRefused: ((todoId: string, changedAtMs: number) => void) | null
    /** Runs `tell` once a window can show a notice. */
    holdNotice: (tell: () => void) => void

    /** Every close raises these three numbers, so two openings never share a value. */
    mailboxHintSessionGeneration: number
    accountsRefreshGeneration: number
    unreadCountRefreshGeneration: number

    /** Health of the change stream, as the scheduler last heard it. */
    lastLongPollHealthy: boolean
    /** When a sweep last pulled every inbox. */
    lastStreamCoveredSweepAt: number
    /** Accounts that the current sweep leaves to the change stream. */
    tickHeldAccountIds: ReadonlySet<string>

    /** Cancelled sends that are drafts again. The server answers a repeated cancel like the first. */
    readonly retreatedScheduledActionIds: Set<string>

    dbSizeRefreshInFlight: boolean
  }

type BuiltByService = Pick<
  MailboxContext,
  'adding' | 'unreadCorrections' | 'rateLimitGate' | 'emptyFolderRecovery'
> &
  Readonly<{ unreadCountsRefresher: CoalescedRefresh<readonly Account[]> }>

export const createMailboxContext = (
  surroundings: MailboxSurroundings,
  { adding, unreadCorrections, unreadCountsRefresher, rateLimitGate, emptyFolderRecovery }: BuiltByService,
): MailboxContext => {
  const closing = new AbortController()
  closing.abort()
  const { accountsClock = systemClock } = surroundings
  return {
    ...surroundings,
    ...createSessionState(),
    dbWorker: null,
    storage: null,
    opQueueStorage: null,
    segmentStore: null,
    calendarStorage: null,
    cache: null,
    syncManager: null,
    opsService: null,
    reconcileService: null,
    viewportReconciler: null,
    scheduler: null,
    longPollService: null,
    bodyPrefetchWorker: null,
    adding,
    unreadCorrections,
    unread: createUnreadState(unreadCountsRefresher, surroundings.countPollClock ?? systemClock),
    rateLimitGate,
    silentRefreshes: createSilentRefreshes(surroundings.silentRefreshClock ?? systemClock),
    accountsClock,
    emptyFolderRefetchTimer: new SingleTimer(accountsClock),
    emptyFolderRecovery,
    notificationState: new NotificationSyncState(),
    notificationEvents: new EventEmitter(),
    notificationSettingsWriteRevision: 0,
    hints: createMailboxHintState(),
    accounts: new Map(),
    closing,
    hydration: null,
    startupCleanupTimer: undefined,
    onSyncManagerReady: null,
    onImapMessagesMoved: null,
    onTodoChangeRefused: null,
    holdNotice: tell => tell(),
    mailboxHintSessionGeneration: 0,
    accountsRefreshGeneration: 0,
    unreadCountRefreshGeneration: 0,
    lastLongPollHealthy: false,
    lastStreamCoveredSweepAt: 0,
    tickHeldAccountIds: new Set(),
    retreatedScheduledActionIds: new Set(),
    dbSizeRefreshInFlight: false,
  }
}
