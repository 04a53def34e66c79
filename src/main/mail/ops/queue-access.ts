// The first and the last step of every write into the queue.

import type { AccountLease } from '../sync/cache/account-leases.ts'
import type { OpsContext, OpsRun } from './ops-context.ts'

/** Returns the run that a change belongs to. Throws when the queue has not started. */
export const _assertStarted = ({ run, isStarted }: OpsContext): OpsRun => {
  if (!isStarted || !run) throw new Error('OpsService is not started')
  return run
}

export const captureLease = ({ cache }: OpsRun, accountId: string): AccountLease =>
  cache?.captureAccountLease(accountId) ?? (() => true)

/** Must follow each write into the account's queue. */
export const _wakeAccount = ({ fibers, summary }: OpsContext, accountId: string): void => {
  fibers.get(accountId)?.wake()
  summary.noteChange()
}
