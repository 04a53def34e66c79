// Ends an attempt to which the browser has not answered: because its account has appeared, or because its time has run
// out.

import { trackBuilt, trackEvent } from '#main/foundation/tracking/facade.ts'
import { ADD_ACCOUNT_TIMEOUT_MS, type BindProvider } from '#main/session/bind/add-mailbox-attempt.ts'
import type { Account } from '#shared/types/account.ts'
import type { MailboxContext } from '../../mailbox-context.ts'
import type { FunnelResult } from './adding-state.ts'
import { providerOfPlatform } from './bind-providers.ts'

/** Must be called before the new account is registered, so that a first account counts as the first. */
export const _trackAddAccountFunnelResult = (
  mailbox: MailboxContext,
  result: FunnelResult,
  knownAccountCount = mailbox.accounts.size,
): void => {
  trackBuilt(mailbox.addingSurroundings.buildAddAccountFunnelResult({ ...result, knownAccountCount }))
}

/**
 * Ends the wait when the list that is about to be registered has a new or a healed account of the awaited provider.
 * Verifier and poll live on: the account may have come from elsewhere while the user is still at the consent page.
 */
export const settleLandedAttempt = (mailbox: MailboxContext, incoming: readonly Account[]): void => {
  const { accounts: previous, adding, log } = mailbox
  const { pendingProvider: provider, pendingAttemptId: attemptId } = adding.attempt
  if (!provider) return
  const awaited = incoming.filter(({ platform }) => providerOfPlatform(platform) === provider)
  const hasNew = awaited.some(({ id }) => !previous.has(id))
  const hasHealed = awaited.some(({ id, needsReauth }) => previous.get(id)?.needsReauth && !needsReauth)
  if (!hasNew && !hasHealed) return

  adding.attempt.settle({ provider })
  // A healed account does not prove that this attempt has finished, so its failure must still reach the user.
  if (hasNew) {
    adding.landedAttempts.add(attemptId)
    trackEvent('account_add_succeeded', { provider, source: 'landing' })
    _trackAddAccountFunnelResult(mailbox, { ok: true, provider })
  }
  if (adding.bindPoller.activeAttemptId === attemptId)
    log.info('addAccount stood_down', { attempt: attemptId, bindPoll: 'continues', silenced: hasNew })
}

export const _onAddAccountTimeout = (
  mailbox: MailboxContext,
  provider: BindProvider,
  reconnectAccountId: string | undefined,
): void => {
  const { attempt, bindFlow, bindPoller, clock, funnelClosedAttempts } = mailbox.adding
  const claimRemainingMs = Math.max(0, (bindFlow.pending?.expiresAt ?? 0) - clock.now())
  const isKillingLivePoll = bindPoller.activeAttemptId !== null && claimRemainingMs > 0
  // A later attempt whose page is just opening has no deadline yet, and keeps its verifier.
  if ((bindFlow.pending?.attemptId ?? 0) <= (attempt.lastAttemptId ?? 0)) bindFlow.clear()
  bindPoller.stop()
  mailbox.log.warn('addAccount timed_out', {
    provider,
    timeoutMs: ADD_ACCOUNT_TIMEOUT_MS,
    livePollKilled: isKillingLivePoll,
    claimRemainingMs,
  })
  trackEvent('account_add_failed', { provider, reason: 'timeout', cancelled: false, source: 'none' })
  _trackAddAccountFunnelResult(mailbox, { ok: false, provider, reason: 'timeout' })
  funnelClosedAttempts.add(attempt.lastAttemptId)
  mailbox.sendToRenderers('mail', 'onOauthReturn', {
    ok: false,
    cancelled: false,
    errorCode: 'timeout',
    provider,
    flow: 'mail_bind',
    ...(reconnectAccountId && { reconnectAccountId }),
  })
}
