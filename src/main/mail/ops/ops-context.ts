// The state of the queue service, which its operations share.

import type { Clock } from '#main/foundation/clock.ts'
import type { EmailApiService } from '#main/mail-api/email-api-service.ts'
import type { MailTelemetry } from '#main/mail-api/mail-telemetry.ts'
import type { Semaphore } from '#shared/semaphore.ts'
import type { UnansweredDraft } from '#shared/types/compose.ts'
import type { Log } from '#shared/types/log.ts'
import type { OpType } from '#shared/types/op-kinds.ts'
import type {
  MailNews,
  NetworkState,
  OpsQueueSummary,
  OpsReauthNotice,
  OpsReductionHint,
} from '#shared/types/op-queue.ts'
import type { OpQueueStorageProxy } from '../database/store-proxies.ts'
import type { RateLimitGate } from '../sync/rate-limit-gate.ts'
import type { OpsCacheBridge } from './cache-bridge.ts'
import type { MovedIds } from './commit/moved-ids.ts'
import type { DispatchResult } from './dispatch/dispatch-result.ts'
import type { NetworkProbe, NetworkStateMonitor } from './network/network-gate.ts'
import type { QueueSummary } from './queue-summary.ts'
import type { DraftTurns } from './sending/draft-turns.ts'
import type { EmailIdAliases } from './sending/email-id-aliases.ts'
import type { UndoState } from './undo/removal-ledger.ts'
import type { AccountWorkerFiber } from './worker/account-worker.ts'
import type { DrainListeners } from './worker/drain-summary.ts'
import type { KeyedMutex } from './worker/keyed-mutex.ts'
import type { RetryDelays } from './worker/retry-delays.ts'

export type OpsSyncHooks = Readonly<{
  onEmailHardDeleted: (emailId: string, accountId: string | null) => void
  beforeFeedNews: (accountId: string, askedAt: number, news: readonly MailNews[]) => Promise<void>
}>

/** The outcome of one attempt to bring a change to its server. */
export type OpSettledEvent = Readonly<{
  opId: string
  accountId: string
  emailId: string | null
  opType: OpType
  result: DispatchResult['kind']
  message?: string
}>

export type OpSettledListener = (event: OpSettledEvent) => void

type Uninstall = () => void

/** What the queue needs to start. Where an optional part is missing, the work that needs it is skipped. */
export type OpsStartOptions = DrainListeners &
  Readonly<{
    opQueueStorage: OpQueueStorageProxy
    api?: EmailApiService
    cache?: OpsCacheBridge
    rateLimitGate?: RateLimitGate
    bootProbe?: NetworkProbe
    isSendByDraftRevisionEnabled?: () => boolean
    onQueueChanged?: (summary: OpsQueueSummary) => void
    onReauthNeeded?: (notice: OpsReauthNotice) => void
    onNetworkStateChanged?: (state: NetworkState) => void
    onReductionMerged?: (hint: OpsReductionHint) => void
    /** Reports to the boot telemetry how long the network took to come up. */
    onBootTransportStall?: (stallMs: number) => void
    installSyncHooks?: (hooks: OpsSyncHooks) => Uninstall
    installStorageOverlay?: (storage: OpQueueStorageProxy) => Uninstall
  }>

/** What exists from one start to the following stop. A dispatch that outlasts the stop keeps the one it began with. */
export type OpsRun = OpsStartOptions &
  Readonly<{
    monitor: NetworkStateMonitor
    semaphore: Semaphore
    lock: KeyedMutex
    emailIdAliases: EmailIdAliases
    fileIds: EmailIdAliases
    draftTurns: DraftTurns
    /** Maps the id of a draft on this device to each text that has been uploaded. */
    unansweredDrafts: Map<string, readonly UnansweredDraft[]>
    /** Texts of other devices in a draft: the draft's id on this device with the digest of the text. */
    keptTexts: Set<string>
    /** Ids of the refused sends whose replacement is being queued. */
    recoveringSendIds: Set<string>
    /** Functions that remove the installed hooks, in the order of installing. */
    uninstallers: Uninstall[]
  }>

/** The results of one batch, which one usage event reports. */
export type ResultGroup = Readonly<{ action: string; accountId: string; pendingOpIds: Set<string> }> & {
  successCount: number
  failCount: number
  durationMs: number
  attemptCount: number
  errorType?: string
}

export type OpsContext = Readonly<{
  /** Has no tag, for the parts that add one of their own. */
  logger: Log
  log: Log
  clock: Clock
  delays: RetryDelays
  telemetry: typeof MailTelemetry
  summary: QueueSummary
  opSettledListeners: Set<OpSettledListener>
  fibers: Map<string, AccountWorkerFiber>
  /** Maps an account to its latest disconnect that has not set all changes aside yet. */
  pendingDisconnects: Map<string, symbol>
  /** Maps an account to the address with which its worker starts after the pending disconnect. */
  deferredFiberStarts: Map<string, string>
  undo: UndoState
  movedIds: MovedIds
  /** Gmail messages that were reported as spam outside the inbox: in the archive or under a label. */
  reportedOutsideInbox: Set<string>
  /** Earlier and present ids of the files of drafts. */
  fileIds: EmailIdAliases
  /** Maps a change to the members of its conversation that its first commit has found in the source folder. */
  committedThreadMembers: Map<string, Set<string>>
  /** Maps a change to the group that its result belongs to, until the result is in. */
  resultGroups: Map<string, ResultGroup>
}> & {
  run: OpsRun | undefined
  /** False while the start still recovers, and from the moment the stop begins. */
  isStarted: boolean
}
