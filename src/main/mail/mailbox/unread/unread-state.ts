// The state that the mailbox keeps between two reads of the unread counts.

import { type Clock, SingleTimer } from '#main/foundation/clock.ts'
import type { Account } from '#shared/types/account.ts'
import type { CoalescedRefresh } from '../../sync/coalesced-refresh.ts'

export type Calibration = Readonly<{ drifted: boolean }>

/** Counts how often in a row the cache has had more unread mail than this count of the server. */
type DriftStreak = Readonly<{ serverUnread: number; streak: number; observedAt: number; triggered: boolean }>

/** The maps are keyed by `toLedgerKey`. */
export const createUnreadState = (refresher: CoalescedRefresh<readonly Account[]>, clock: Clock) => ({
  refresher,
  /** Settles at the end of the latest tracked or fenced write. Never rejects. */
  rawWriteTail: Promise.resolve<unknown>(undefined),
  folderReadPoll: new SingleTimer(clock),
  debtFollowUp: new SingleTimer(clock),
  calibratedAt: new Map<string, number>(),
  calibrationRuns: new Map<string, Promise<Calibration>>(),
  driftStreaks: new Map<string, DriftStreak>(),
})

export type UnreadState = ReturnType<typeof createUnreadState>

export const resetUnreadState = (unread: UnreadState): void => {
  unread.refresher.reset()
  unread.rawWriteTail = Promise.resolve()
  unread.folderReadPoll.cancel()
  unread.debtFollowUp.cancel()
  unread.calibratedAt.clear()
  unread.calibrationRuns.clear()
  unread.driftStreaks.clear()
}

export const forgetCalibrations = (unread: UnreadState, accountId: string): void => {
  deleteFoldersOf(unread.calibratedAt, accountId)
  deleteFoldersOf(unread.calibrationRuns, accountId)
}

export const forgetDriftStreaks = (unread: UnreadState, accountId: string): void =>
  deleteFoldersOf(unread.driftStreaks, accountId)

const deleteFoldersOf = (byFolder: Map<string, unknown>, accountId: string): void => {
  for (const key of byFolder.keys()) if (key.startsWith(`${accountId}\0`)) byFolder.delete(key)
}
