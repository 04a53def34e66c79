// The first and the last step of everything that writes into the queue.

import type { OpsContext, OpsRun } from './ops-context.ts'

/** Answers the run that the change belongs to. */
export const _assertStarted = ({ run, isStarted }: OpsContext): OpsRun => {
  if (!isStarted || !run) throw new Error('OpsService is not started')
  return run
}

/** After each write into the account's queue. */
export const _wakeAccount = ({ fibers, summary }: OpsContext, accountId: string): void => {
  fibers.get(accountId)?.wake()
  summary.noteChange()
}
