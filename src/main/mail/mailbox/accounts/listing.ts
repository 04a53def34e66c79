// Lists the accounts for the windows.

import type { Account } from '#shared/types/account.ts'
import type { AccountsRefresh } from '#shared/types/mail-events.ts'
import { captureSessionLease } from '../leases.ts'
import type { MailboxContext } from '../mailbox-context.ts'
import { listKnownAccounts } from './lookups.ts'
import { refreshAccountsFromServer } from './refresh.ts'

/** Returns an empty list only when the server has said so, because the window takes it for a first run. */
export const listAccounts = async (mailbox: MailboxContext): Promise<readonly Account[]> => {
  const isSameSession = captureSessionLease(mailbox)
  const refresh = refreshAccountsFromServer(mailbox, { reason: 'list-accounts' })
  if (mailbox.accounts.size === 0) await refresh
  if (!isSameSession()) throw new Error('mailbox_not_open')
  if (mailbox.accounts.size === 0 && mailbox.lastAccountsRefreshAt === 0)
    throw new Error('accounts_unavailable')
  const accounts = listKnownAccounts(mailbox)
  // A reloaded window has not received the server's answer, and the next refresh may be a minute away.
  if (accounts.length === 0)
    mailbox.sendToRenderers('mail', 'onAccountsUpdated', { accounts, source: 'server' })
  return accounts
}

export const refreshAccounts = async (mailbox: MailboxContext): Promise<AccountsRefresh> => {
  const isSameSession = captureSessionLease(mailbox)
  await refreshAccountsFromServer(mailbox, { force: true, reason: 'manual' })
  const { lastAccountsRefreshAt: refreshedAt, accountsRefreshFailureStreak } = mailbox
  if (!isSameSession() || refreshedAt === 0) return { refreshed: false }
  return { refreshed: accountsRefreshFailureStreak === 0, refreshedAt }
}
