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
  /** Bound to the user by the application. */
  attachmentCache: AttachmentDiskCache
  /** Asked at each opening: the environment can change between two sign-ins. */
  getDatabaseOptions: () => DbWorkerClientOptions
  addingSurroundings: AddingSurroundings
  bootProbe: NetworkProbe
  onBootTransportStall: (stallMs: number) => void
  isSendByDraftRevisionEnabled: () => boolean
  /** For a developer's invitation that no server has seen: its answers stay on this device. */
  fakesInvitationAnswers?: boolean
  /** Tells the user that a message has bounced. `folderId` is the Drafts folder, where it lies again. */
  notifySendFailed?: (
    notice: Readonly<Record<'subject' | 'emailId' | 'accountId' | 'folderId', string>>,
  ) => void
  /** Has every window store what is being typed. Never rejects. */
  storeDrafts?: (reason: 'account_removal' | 'sign_out') => Promise<unknown>
  /** This user's mail cannot be read or changed until the mailbox is opened anew. */
  onDatabaseLost?: (userId: string) => void
  /** Puts the service's tag in front of each line. */
  log: Log
  now: () => number
  /** Only goes forward, also when the system's clock is set back. */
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

/** Built by each opening. All are null while no mailbox is open, and some while one opens or closes. */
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

/** What closing puts back to its first value. Times are epoch milliseconds. */
export const createSessionState = () => ({
  /** Null while no mailbox is open. Work that has waited drops its result when this has changed. */
  userId: null as string | null,

  /** When the mailbox was opened, the network was last back, or the computer awake. */
  returnedAt: 0,

  /** 0 before the first success. */
  lastAccountsRefreshAt: 0,
  accountsRefreshFailureStreak: 0,
  accountsRefreshBackoffUntil: 0,
  accountsRefreshInFlight: null as Promise<readonly Account[]> | null,
  /** By account: the holders of a lease that keeps it through a refresh. */
  accountsRefreshPreserveLeases: new Map<string, Set<symbol>>(),
  /** A mailbox was just bound, so the next refresh may lift its block. */
  disconnectRecheckPending: false,
  /** Of the server's last list; null before the first. */
  serverListedAccountIds: null as ReadonlySet<string> | null,
  /** Whose sign-in the server's last list called lost. */
  serverSignedOutAccountIds: new Set() as ReadonlySet<string>,
  /** By account. */
  imapValidatedAtSeen: new Map<string, string>(),
  /** By account: how often it was asked for again since it has had no folders. */
  emptyFolderRefetchAttempts: new Map<string, number>(),
  /** These two by `removalKeyOf`. */
  accountRemovalFlights: new Map<string, Promise<void>>(),
  unconfirmedAccountRemovals: new Map<string, Exclude<RemovalConfirmState, 'absent'>>(),
  /** Account and folder pairs that were reported as foreign. */
  foreignFolderPairsSeen: new Set<string>(),
  /** By account: made on this device, and in no list of the server yet. */
  recentlyCreatedFolders: new Map<string, CreatedFolder[]>(),

  /** As the server has last answered. */
  unifiedCategoriesEnabled: false,

  /** By kind of count and account. */
  countRuns: new Map<string, CountRun>(),

  /** These two by account. */
  snoozedProbeGates: new Map<string, CoalescedRefresh<SnoozedPage>>(),
  overdueSnoozesAskedAt: new Map<string, number>(),
  /** By account: when its snoozes are next compared with the server's, by `elapsedMs`. */
  nextSnoozeRepairAt: new Map<string, number>(),
  /** By conversation. */
  absentSnoozesAsked: new Map<string, Readonly<{ atMs: number; waitMs: number }>>(),
  /** The accounts whose snoozes are being compared with the server's. */
  snoozeReconcileInFlight: new Set<string>(),
  /** The accounts whose feed is being read for what is snoozed. */
  firstSnoozeReadsInFlight: new Set<string>(),

  /** By message: the user's latest answer to its invitation, and when it was stored, in epoch milliseconds. */
  invitationAnswers: new Map<string, Readonly<{ at: number; calendarInvitation: CalendarInvitation }>>(),

  /** By action id: scheduled sends that may be cancelled, while their text is in no draft yet. */
  unsettledCancels: new Map<string, Readonly<{ accountId: string; listed: ScheduledEmail }>>(),

  /** The first snapshot of notifications has arrived. */
  notificationStreamInitialized: false,
  /** Settles when the latest write of the notification settings has ended. Never rejects. */
  lastNotificationWrite: Promise.resolve() as Promise<unknown>,

  /** Runs the changes of the user's signatures. */
  inSignatureTurn: oneAtATime(),
  signatureChangeCount: 0,

  /** -1 until it is measured. */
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
    /** Handed in by the service: both stand on the accounts refresh, which the recovery is a step of. */
    readonly emptyFolderRecovery: Readonly<{
      refetchAccounts(): void
      enterFolder(accountId: string, folderId: string): void
    }>
    readonly notificationState: NotificationSyncState
    readonly notificationEvents: EventEmitter<NotificationEvents>
    /** Tells a read of the notification settings that a write has overtaken it. */
    notificationSettingsWriteRevision: number
    hints: MailboxHintState
    /** Shared by the sync manager and the queue; new at each opening. */
    rateLimitGate: RateLimitGate
    /** The registry, in display order. */
    accounts: Map<string, Account>
    /** Aborted when closing begins, and while no mailbox is open. Ends the waits that would hold closing up. */
    closing: AbortController
    /** Settled once the registry holds the stored accounts; null while no mailbox is open. */
    hydration: PromiseWithResolvers<void> | null
    startupCleanupTimer: NodeJS.Timeout | undefined
    onSyncManagerReady: (() => void) | null
    onImapMessagesMoved: ((moves: readonly ImapMessageMove[]) => void) | null
    onTodoChangeRefused: ((todoId: string, changedAtMs: number) => void) | null
    /** Runs `tell` once somebody can hear it. */
    holdNotice: (tell: () => void) => void

    /** Every close raises these three, so two openings never share a value. */
    mailboxHintSessionGeneration: number
    accountsRefreshGeneration: number
    unreadCountRefreshGeneration: number

    /** The stream's health as the scheduler last heard it. */
    lastLongPollHealthy: boolean
    /** The last sweep that pulled every inbox. */
    lastStreamCoveredSweepAt: number
    /** The accounts that the current sweep leaves to the stream. */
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
