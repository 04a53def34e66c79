import type { Clock } from '#main/foundation/clock.ts'
import type { Semaphore } from '#shared/semaphore.ts'
import type { Log } from '#shared/types/log.ts'
import type { QueuedOp } from '#shared/types/op-queue.ts'
import type { OpQueueStorageProxy } from '../../database/store-proxies.ts'
import type { BatchDispatchResult, DispatchResult } from '../dispatch/dispatch-result.ts'
import type { NetworkStateMonitor } from '../network/network-gate.ts'
import type { DrainListeners, DrainReport } from './drain-summary.ts'
import type { KeyedMutex } from './keyed-mutex.ts'
import type { RetryDelays } from './retry-delays.ts'

export type FiberDeps = DrainListeners &
  Readonly<{
    accountId: string
    storage: OpQueueStorageProxy
    monitor: NetworkStateMonitor
    semaphore: Semaphore
    perAccountLock: KeyedMutex
    dispatch: (op: QueuedOp) => Promise<DispatchResult>
    /** Without this, every change is sent on its own. */
    dispatchBatch?: (ops: readonly QueuedOp[]) => Promise<BatchDispatchResult>
    onResult: (op: QueuedOp, result: DispatchResult) => Promise<void>
    /** Called in place of `onResult` for an answer that arrives after the stop. */
    onResultDropped?: (op: QueuedOp) => void
    onAuthFailure: (accountId: string, message: string) => void
    /** Whether the user has undone the change. */
    isOpRetired?: (opId: string) => boolean
    /** Returns how many rows it has removed. */
    sweepExpiredConfirmed?: () => Promise<number>
    logger?: Log
    clock?: Clock
    delays?: RetryDelays
  }>

/** After a "quit" the queue goes on at the next start. A "detach" ends the worker of an account that is removed. */
export type StopReason = 'quit' | 'detach'

/** What the steps of one account's worker share. */
export type WorkerState = Readonly<{
  deps: FiberDeps
  log: Log
  clock: Clock
  delays: RetryDelays
  report: DrainReport
  /** Maps a change to its failures in a row that were the mail provider's. */
  providerStreaks: Map<string, number>
}> & {
  /** Undefined until the worker stops. */
  stopReason: StopReason | undefined
  isAuthPaused: boolean
  /** Network failures of the account since any other answer. */
  networkStreak: number
}
