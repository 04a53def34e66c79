// No failure of the cache may cost the user a message, or send one twice.

import { messageOf } from '#shared/outside-values.ts'
import type { Log } from '#shared/types/log.ts'
import type { AccountLease } from '../../sync/cache/account-leases.ts'
import type { OpsRun } from '../ops-context.ts'

export const captureLease = ({ cache }: OpsRun, accountId: string): AccountLease =>
  cache?.captureAccountLease(accountId) ?? (() => true)

/** Undefined after a failure, whose message ends the given log line. */
export const tryOrWarn = async <Result>(
  log: Log,
  failureLine: string,
  call: () => Promise<Result> | undefined,
): Promise<Result | undefined> => {
  try {
    return await call()
  } catch (error) {
    log.warn(failureLine + messageOf(error))
    return undefined
  }
}

export const readServerDraftId = async (
  { cache }: OpsRun,
  log: Log,
  emailId: string | null | undefined,
  accountId: string,
): Promise<string | null> => {
  if (!emailId) return null
  const read = () => cache?.readServerDraftId(emailId, accountId)
  return (await tryOrWarn(log, `readServerDraftId failed email_id:${emailId} reason:`, read)) ?? null
}
