import { callMain } from '#renderer/core/bridge.ts'
import { getLogger } from '#renderer/core/logger.ts'

const log = getLogger('Mail')

/** Clears the recorded sign-in failures after a new sign-in, as they would go on stopping requests. Never rejects. */
export const forgetAuthFailures = async (accountId: string): Promise<void> => {
  const answer = await callMain(main => main.mail?.clearAuthFailures(accountId))
  if (!answer.success)
    log.warn(`[Mail] clearAuthFailures failed account_id:${accountId} reason:${answer.error.message}`)
}
