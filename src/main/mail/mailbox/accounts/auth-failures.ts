// Pauses, reports or removes an account that the gate has blocked. Runs inside the request that was refused, and so
// waits for nothing.

import {
  claimAccountGoneTeardown,
  claimTenantBlockNotice,
  getAuthBlockReason,
  hasPromptedReauth,
  markPromptedReauth,
} from '#main/mail-api/direct/auth-failure-gate.ts'
import { MailTelemetry } from '#main/mail-api/mail-telemetry.ts'
import { providerKindFromAccountId } from '#shared/mail/account-ids.ts'
import type { Account, AuthBlockReason } from '#shared/types/account.ts'
import type { MailboxContext } from '../mailbox-context.ts'
import { _dropMailboxHintsForAccount, _runMailboxHintStep } from './hints/mailbox-hints.ts'
import { listKnownAccounts } from './lookups.ts'
import { refreshAccountsFromServer } from './refresh.ts'
import { unregisterAccount } from './registry.ts'

/** Number of queues that pause: scheduled sync, change feed, body batches and prefetch. */
const PAUSED_BACKGROUND_QUEUES = 4

/** Called when the gate has blocked an account. `reason` is free text, at times the server's own. */
export const _onSyncNeedsReauth = (mailbox: MailboxContext, accountId: string, reason: string): void => {
  const blockReason = getAuthBlockReason(accountId) ?? 'needs_reauth'
  if (reason === 'account_removed' || blockReason === 'account_removed')
    _onAccountGone(mailbox, accountId, reason)
  else if (blockReason === 'tenant_resource_disabled') _onTenantBlocked(mailbox, accountId, reason)
  else pauseAccount(mailbox, accountId, reason, blockReason)
}

const pauseAccount = (
  mailbox: MailboxContext,
  accountId: string,
  reason: string,
  blockReason: AuthBlockReason,
): void => {
  // The queue is paused by itself, because changes do not ask the gate.
  mailbox.opsService?.pauseForReauth(accountId)
  const account = mailbox.accounts.get(accountId)
  if (!account || account.needsReauth) return
  mailbox.accounts.set(accountId, { ...account, needsReauth: true })
  trackBlock(account.platform, blockReason)
  const isFirst = claimPrompt(accountId)
  mailbox.log.warn('Sync paused — account needs reauth', {
    accountId,
    reason,
    prompted: isFirst ? 'first' : 'dedup',
  })
  if (isFirst) tellWindows(mailbox, account, reason, blockReason)
  // The windows get the known accounts at once: the refresh may be refused, because the last one was a moment ago.
  mailbox.sendToRenderers('mail', 'onAccountsUpdated', { accounts: listKnownAccounts(mailbox) })
  void refreshAccountsFromServer(mailbox, {
    // A user who removes an account on another device to add it again does so at once, and only a list that lacks it in
    // between proves its return.
    force: blockReason === 'account_not_connected',
    reason: 'needs_reauth',
  })
}

/**
 * Reports that the provider's tenant has blocked the account. A new sign-in would be refused in the same way, so the
 * account is never flagged for one.
 */
const _onTenantBlocked = (mailbox: MailboxContext, accountId: string, reason: string): void => {
  const account = mailbox.accounts.get(accountId)
  if (!account || !claimTenantBlockNotice(accountId)) return
  trackBlock(account.platform, 'tenant_resource_disabled')
  mailbox.log.warn('Sync paused — tenant blocked the mailbox', { accountId, reason })
  tellWindows(mailbox, account, reason, 'tenant_resource_disabled')
}

/** Stops what does not ask the gate. Deletes no mail, because nobody knows why the account is gone. */
const _onAccountGone = (mailbox: MailboxContext, accountId: string, reason: string): void => {
  const { api, log } = mailbox
  if (!claimAccountGoneTeardown(accountId)) {
    log.debug('Account gone teardown already ran', { accountId, reason })
    return
  }
  const account = mailbox.accounts.get(accountId)
  log.warn('Account gone server-side — stopping local schedules', {
    accountId,
    reason,
    knownLocally: account ? 'yes' : 'no',
  })
  trackBlock(account?.platform ?? providerKindFromAccountId(accountId), 'account_removed')
  if (claimPrompt(accountId) && account) tellWindows(mailbox, account, reason, 'account_removed')

  const warn = (step: string) => (error: unknown) => log.warn(`${step} failed`, { accountId, reason: error })
  unregisterAccount(mailbox, accountId)
  mailbox.opsService?.removeFiber(accountId).catch(warn('removeFiber'))
  _runMailboxHintStep(mailbox, 'drop_queued', () => _dropMailboxHintsForAccount(mailbox, accountId))
  api.forgetNativeAccount(accountId).catch(warn('forgetNativeAccount'))
  mailbox.reconcileService?.dropForAccount(accountId).catch(warn('dropForAccount'))
  mailbox.sendToRenderers('mail', 'onAccountsChanged', undefined)
  void refreshAccountsFromServer(mailbox, { force: true, reason: 'account-gone' })
}

const claimPrompt = (accountId: string): boolean => {
  const isFirst = !hasPromptedReauth(accountId)
  markPromptedReauth(accountId)
  return isFirst
}

const trackBlock = (platform: string, reason: AuthBlockReason): void => {
  MailTelemetry.accountBlocked({ platform, reason })
  MailTelemetry.accountAuthPaused({ platform, reason, pausedQueues: PAUSED_BACKGROUND_QUEUES })
}

const tellWindows = (
  { sendToRenderers, now }: MailboxContext,
  { id: accountId, email }: Account,
  reason: string,
  blockReason: AuthBlockReason,
): void =>
  sendToRenderers('mail', 'onOpsReauthNeeded', { accountId, email, lastErrorAt: now(), reason, blockReason })
