import type { Log } from '#shared/types/log.ts'
import type { OpsRun } from '../ops-context.ts'
import { tryOrWarn } from '../queue-log.ts'

/** Null also when the cache fails, which must not cost the user a message. */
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
