import { callMain } from '#renderer/core/bridge.ts'
import { getLogger } from '#renderer/core/logger.ts'

const log = getLogger('Mail')

/** What has stopped an account's requests so far must not stop them after a new sign-in. Never fails. */
export const forgetAuthFailures = async (accountId: string): Promise<void> => {
  const answer = await callMain(main => main.mail?.clearAuthFailures(accountId))
  if (!answer.success)
    log.warn(`[Mail] clearAuthFailures failed account_id:${accountId} reason:${answer.error.message}`)
}
