/*
 * Looks for known markers at the top of the body and in its detail, where either level is enough.
 */
import { isRecord } from '#shared/outside-values.ts'

/** Whether a server's answer says that the account no longer exists there. */
export const isAccountGoneResponse = (status: number, body: unknown): boolean => {
  if ((status >= 200 && status < 300) || !isRecord(body)) return false
  const levels = isRecord(body.detail) ? [body, body.detail] : [body]
  // Must come before the next check, since a retryable answer outweighs even an explicit
  // remove_account.
  if (levels.some(level => level.retryable === true)) return false
  if (levels.some(level => [level.action, level.recommended_client_action].includes('remove_account')))
    return true
  const namesMissingAccount = levels.some(level =>
    [level.error_code, level.code, level.bucket, level.error].includes('account_not_found'),
  )
  return (status === 404 || status === 410) && namesMissingAccount
}
