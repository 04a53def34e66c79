// Lists an account as soon as it is connected: an outage of its provider can hold up the backend's account list.

import { sameEmail } from '#shared/mail/addresses.ts'
import type { Account } from '#shared/types/account.ts'
import type { MailboxContext } from '../../mailbox-context.ts'
import { _carryForwardFolders, carryForwardSettings } from '../carry-forward.ts'
import { _emptyFolderMailAccountIds, _handleEmptyFolderRecovery } from '../empty-folders.ts'
import { listKnownAccounts } from '../lookups.ts'
import { pullInbox } from '../pull-inbox.ts'
import { _withAccountsPreservedDuringRefresh, refreshAccountsFromServer } from '../refresh.ts'
import { registerAccounts } from '../registry.ts'
import { clearAuthFailuresForAccount } from '../revival.ts'
import type { BoundAccounts } from './bind-outcome.ts'
import { providerOfPlatform } from './bind-providers.ts'

/** Must be called only after the attempt is settled, or the new row would report its success a second time. */
export const registerBoundAccountsAndRefresh = async (
  mailbox: MailboxContext,
  bound: BoundAccounts | undefined,
  reason: string,
): Promise<void> => {
  const added = bound && mailbox.userId !== null ? buildProvisionalAccounts(mailbox, bound) : []
  const reconnectedIds = bound ? listBoundAccountIds(mailbox, bound) : []
  // While the user was at the consent page, the old sign-in was refused again. Even one refusal pauses the prefetch.
  for (const accountId of reconnectedIds) clearAuthFailuresForAccount(mailbox, accountId)
  if (added.length > 0) {
    registerAddedAccounts(mailbox, added)
    mailbox.log.info('addAccount provisional_registered', { platform: bound?.platform, count: added.length })
  }
  await refreshWithoutDropping(mailbox, added, reason)
  for (const accountId of reconnectedIds) void pullInbox(mailbox, accountId)
}

/**
 * Adds new accounts at the end of the list. One that was connected before keeps what the answer to a connect lacks,
 * such as its folders.
 */
export const registerAddedAccounts = (mailbox: MailboxContext, added: readonly Account[]): void => {
  const others = listKnownAccounts(mailbox).filter(known => !added.some(({ id }) => id === known.id))
  const withSettings = added.map(account => carryForwardSettings(mailbox.accounts.get(account.id), account))
  const complete = _carryForwardFolders(mailbox.log, mailbox.accounts, withSettings)
  const previousEmptyIds = _emptyFolderMailAccountIds(mailbox.accounts.values())
  registerAccounts(mailbox, [...others, ...complete])
  const accounts = listKnownAccounts(mailbox)
  _handleEmptyFolderRecovery(mailbox, previousEmptyIds, accounts)
  mailbox.sendToRenderers('mail', 'onAccountsUpdated', { accounts, source: 'server' })
}

/** Refreshes the accounts without dropping the added ones, which the server's list may not show yet. */
export const refreshWithoutDropping = (mailbox: MailboxContext, added: readonly Account[], reason: string) =>
  _withAccountsPreservedDuringRefresh(
    mailbox,
    added.map(({ id }) => id),
    () => refreshAccountsFromServer(mailbox, { force: true, reason }),
  )

/** Lists the bound accounts that are known already. A shared mailbox lives on its owner's sign-in. */
const listBoundAccountIds = (
  mailbox: MailboxContext,
  { platform, accounts }: BoundAccounts,
): readonly string[] =>
  listKnownAccounts(mailbox)
    .filter(
      account =>
        account.platform === platform &&
        accounts.some(
          address => sameEmail(account.email, address) || sameEmail(account.sharedOwnerEmail, address),
        ),
    )
    .map(({ id }) => id)

const buildProvisionalAccounts = (mailbox: MailboxContext, { platform, accounts }: BoundAccounts) => {
  if (!providerOfPlatform(platform)) return []
  const known = new Set(listKnownAccounts(mailbox).map(({ email }) => email.toLowerCase()))
  return accounts.flatMap(address => {
    const email = address.trim()
    if (!email || known.has(email.toLowerCase())) return []
    known.add(email.toLowerCase())
    return [_provisionalAccount(platform, email)]
  })
}

const _provisionalAccount = (platform: string, email: string): Account => ({
  id: `${platform}-${email}`,
  email,
  displayEmail: null,
  name: email,
  platform,
  type: platform,
  avatar: null,
  connectedAt: null,
  needsReauth: false,
  reauthReason: null,
  reauthDetectedAt: null,
  failureCount: 0,
  suspended: false,
  // The bind has just granted both rights. With false, the UI would ask for them again.
  hasCalendarScope: true,
  hasContactsScope: true,
  lastSyncTime: null,
  syncToken: null,
  isDefault: false,
  isConnected: true,
  unreadCount: 0,
  totalCount: 0,
  provisional: true,
})
