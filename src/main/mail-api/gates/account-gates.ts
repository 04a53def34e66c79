// Accounts whose requests cannot succeed until the user or an administrator acts. All their requests are
// blocked, after three refusals in a row, or at once when the account no longer exists on the server.

import { getLogger } from '#main/foundation/logger.ts'
import { filledText, recordOf } from '#shared/read-fields.ts'
import { shortHash } from '#shared/telemetry/values.ts'
import { isAccountGoneResponse } from '../direct/account-gone.ts'
import {
  type AuthBlockReason,
  getAuthBlockReason,
  isAccountAuthBlocked,
  registerAuthFailure,
  registerTerminalAuthFailure,
} from '../direct/auth-failure-gate.ts'
import { MailApiError } from '../mail-api-error.ts'
import type { FinishedRequest } from '../transport/envelope.ts'
import { createHandlerSlot } from './handler-slot.ts'

type AccountId = string | undefined

/** Does not contain missing rights for calendar or contacts, since the mail of such an account works. */
const TERMINAL_403_ERROR_CODES = ['account_not_connected', 'tenant_resource_disabled'] as const

const log = getLogger('main')

const blockStatus = (reason: AuthBlockReason): number => (reason === 'needs_reauth' ? 401 : 403)

export const accountGates = () => {
  const needsReauth = createHandlerSlot<[accountId: string, reason: string]>('onNeedsReauth')

  /** Counts a refusal. The one that blocks the account also reports `why` to the application. */
  const countRefusal = (accountId: AccountId, reason: AuthBlockReason, why: string, shown: string): void => {
    const isBlocking = registerAuthFailure(accountId, reason)
    const effect = isBlocking ? 'threshold reached, pausing sync' : 'strike recorded, awaiting threshold'
    log.warn(`[MailApi] ${shown} account_id:${shortHash(accountId)} ${effect}`)
    if (isBlocking && accountId) needsReauth.notify(accountId, why)
  }

  /** Call this before the request. */
  const _assertNotAuthBlocked = (accountId: AccountId, action: string): void => {
    if (!isAccountAuthBlocked(accountId)) return
    const reason = getAuthBlockReason(accountId) ?? 'needs_reauth'
    log.warn(`[MailApi] ${action} short_circuited`, { accountId: shortHash(accountId), reason })
    throw new MailApiError({
      message: `${action}: account ${reason} — awaiting user action`,
      code: reason,
      httpStatus: blockStatus(reason),
      retryable: false,
    })
  }

  /** Also called by the direct route, when the server no longer has a login for the account. */
  const _onAccountRemoved = (accountId: AccountId, action: string): void => {
    const isNews = registerTerminalAuthFailure(accountId, 'account_removed')
    log.warn(
      `[MailApi] ${action} account_removed account_id:${shortHash(accountId)} armed:${isNews ? 'yes' : 'already'} polling paused`,
    )
    if (isNews && accountId) needsReauth.notify(accountId, 'account_removed')
  }

  const _assertAccountNotGone = (client: FinishedRequest, accountId: AccountId, action: string): void => {
    if (!isAccountGoneResponse(client.status, client.data)) return
    _onAccountRemoved(accountId, action)
    throw new MailApiError({
      message: `${action}: account no longer exists`,
      code: 'account_removed',
      httpStatus: blockStatus('account_removed'),
      retryable: false,
    })
  }

  /** A 401 that does not name the account is about the user's own sign-in, and temporary. */
  const _assertNotNeedsReauth = (client: FinishedRequest, accountId: AccountId, action: string): void => {
    const body = recordOf(client.data)
    if (client.status !== 401 || (body.needs_reauth !== true && body.status !== 'needs_reauth')) return
    const why = filledText(body.message) ?? 'needs_reauth'
    countRefusal(accountId, 'needs_reauth', why, `${action} needs_reauth status:401`)
    throw new MailApiError({
      message: `${action}: account needs re-authorization`,
      code: 'needs_reauth',
      httpStatus: 401,
    })
  }

  const _assertNotAccountTerminal = (client: FinishedRequest, accountId: AccountId, action: string): void => {
    const body = recordOf(client.data)
    const code = TERMINAL_403_ERROR_CODES.find(known => [body.error_code, body.bucket].includes(known))
    if (client.status !== 403 || !code) return
    countRefusal(accountId, code, code, `${action} ${code} status:403`)
    throw new MailApiError({
      message: `${action}: ${filledText(body.message) ?? code}`,
      code,
      httpStatus: 403,
      retryable: false,
      recommendedClientAction: filledText(body.recommended_client_action),
    })
  }

  const _assertAccountAuthHealthy = (client: FinishedRequest, accountId: AccountId, action: string): void => {
    _assertAccountNotGone(client, accountId, action)
    _assertNotNeedsReauth(client, accountId, action)
    _assertNotAccountTerminal(client, accountId, action)
  }

  return {
    _assertNotAuthBlocked,
    _assertAccountAuthHealthy,
    _onAccountRemoved,
    /** For the direct route, which counts refused logins itself. */
    _onNeedsReauth: (accountId: string): void => needsReauth.notify(accountId, 'needs_reauth'),
    setNeedsReauthHandler: needsReauth.install,
  }
}
