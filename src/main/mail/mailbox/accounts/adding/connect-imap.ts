import { VURaziError } from '#main/foundation/http/errors.ts'
import { trackEvent } from '#main/foundation/tracking/facade.ts'
import { explainConnectFailure } from '#main/mail-api/direct/device-login-probe.ts'
import { imapAccountIdOf } from '#shared/mail/account-ids.ts'
import { errorNameOf } from '#shared/outside-values.ts'
import { buildAccountAddSucceededDims } from '#shared/telemetry/features.ts'
import type { Account } from '#shared/types/account.ts'
import type { ImapSmtpLogin } from '#shared/types/imap-setup.ts'
import { captureSessionLease } from '../../leases.ts'
import type { MailboxContext } from '../../mailbox-context.ts'
import { pullInbox } from '../pull-inbox.ts'
import { refreshAccountsFromServer } from '../refresh.ts'
import { _trackAddAccountFunnelResult } from './attempt-ends.ts'
import { refreshWithoutDropping, registerAddedAccounts } from './provisional-account.ts'

const provider = 'imap'

/**
 * Connects an IMAP account from the wizard's form. The backend tries both logins; every window then lists the account
 * at once.
 */
export const connectImapSmtpAccount = async (
  mailbox: MailboxContext,
  login: ImapSmtpLogin,
): Promise<Account> => {
  const { profile } = login
  const isSameSession = captureSessionLease(mailbox)
  // Counted before the request: a refresh can list the account while its answer is on the way, or lost.
  const knownAccountCount = mailbox.accounts.size
  trackEvent('account_add_started', { provider, profile })
  const account = await mailbox.api.connectImapSmtpAccount(login).catch(async error => {
    const connected = isSameSession() ? await findConnected(mailbox, login, error) : undefined
    if (connected) return connected
    throw await reportFailure(mailbox, login, error)
  })

  const growth = buildAccountAddSucceededDims({ knownAccountCount, mergedIntoExisting: false })
  trackEvent('account_add_succeeded', { provider, profile, ...growth })
  _trackAddAccountFunnelResult(mailbox, { ok: true, provider }, knownAccountCount)
  if (isSameSession()) {
    registerAddedAccounts(mailbox, [account])
    await refreshWithoutDropping(mailbox, [account], 'imap-smtp-connected')
    // The account may have moved here from a server that no longer answers, and its pulls would go on waiting for that
    // one.
    mailbox.syncManager?.forgetImapFailures()
    void pullInbox(mailbox, account.id)
  }
  mailbox.sendToRenderers('mail', 'onAccountsChanged', undefined)
  return mailbox.accounts.get(account.id) ?? account
}

/**
 * Looks for the account after a failed request, because only the answer may be lost. An account that was listed before
 * says nothing about its new password.
 */
const findConnected = async (
  mailbox: MailboxContext,
  { email }: ImapSmtpLogin,
  failure: unknown,
): Promise<Account | undefined> => {
  const accountId = imapAccountIdOf(email)
  if (!(failure instanceof VURaziError) || mailbox.accounts.has(accountId)) return undefined
  await refreshAccountsFromServer(mailbox, { force: true, reason: 'imap-smtp-connected' })
  return mailbox.accounts.get(accountId)
}

/** Returns the error for the wizard. */
const reportFailure = async (mailbox: MailboxContext, login: ImapSmtpLogin, failure: unknown) => {
  const { error, deviceProbe } = await explainConnectFailure(login, failure, {
    listPresets: mailbox.api.listImapSmtpPresets,
  })
  const reason = errorNameOf(error)
  trackEvent('account_add_failed', {
    provider,
    profile: login.profile,
    reason,
    ...(deviceProbe && { device_probe: deviceProbe }),
  })
  _trackAddAccountFunnelResult(mailbox, { ok: false, provider, reason })
  return error
}
