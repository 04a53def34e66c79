// Removes an account for the user: first on the server, then every trace of it on this device.

import { trackEvent } from '#main/foundation/tracking/facade.ts'
import { clearAuthFailures } from '#main/mail-api/direct/auth-failure-gate.ts'
import { clearAccountFolderRejections } from '#main/mail-api/gates/folder-id-gate.ts'
import { clearMessageGoneForAccount } from '#main/mail-api/gates/message-gone-gate.ts'
import { canonicalPlatform } from '#shared/mail/account-ids.ts'
import { sameEmail } from '#shared/mail/addresses.ts'
import { errorNameOf } from '#shared/outside-values.ts'
import type { Account } from '#shared/types/account.ts'
import type { AccountRemoval } from '#shared/types/account-removal.ts'
import { captureSessionLease } from '../leases.ts'
import type { MailboxContext } from '../mailbox-context.ts'
import { dropCancelsOf } from '../sending/unsettled-cancels.ts'
import { forgetDriftStreaks } from '../unread/unread-state.ts'
import { _dropMailboxHintsForAccount, _runMailboxHintStep } from './hints/mailbox-hints.ts'
import { _findPersistedAccountId } from './hydration.ts'
import { listKnownAccounts } from './lookups.ts'
import { refreshAccountsFromServer } from './refresh.ts'
import { unregisterAccount } from './registry.ts'
import { isUnprovenRemoval, removalKeyOf, removeOnServer } from './server-removal.ts'

type SharedPlace = Pick<Account, 'id' | 'platform' | 'isShared' | 'sharedOwnerEmail'>

/**
 * Resolves when the account is gone on the server, however much of the local clean-up could run. A second call joins
 * the one that runs.
 */
export const removeAccount = (mailbox: MailboxContext, removal: AccountRemoval): Promise<void> => {
  const { accountRemovalFlights: flights } = mailbox
  return flights.getOrInsertComputed(removalKeyOf(removal), key =>
    _performRemoveAccount(mailbox, removal).finally(() => flights.delete(key)),
  )
}

const _performRemoveAccount = async (mailbox: MailboxContext, removal: AccountRemoval): Promise<void> => {
  const { api, cache, log } = mailbox
  const { email, platform } = removal
  const isSameSession = captureSessionLease(mailbox)
  const findRegistered = () =>
    listKnownAccounts(mailbox).find(
      account => account.email === email && account.platform.toLowerCase() === platform.toLowerCase(),
    )
  // What is being written, and what waits for its undo or its turn, is sent first. It would go with the account.
  await mailbox.storeDrafts?.('account_removal')
  const sharedIds = await listSharedThrough(mailbox, removal)
  const own = findRegistered()
  const leavingIds = own ? [own.id, ...sharedIds] : sharedIds
  await Promise.all(leavingIds.map(async id => mailbox.opsService?.drainAccount(id)))
  if (!isSameSession()) throw new Error('Session changed')
  const registered = findRegistered()
  const removeLogin = api.prepareAccountRemovalCleanup(removal)
  if (registered) {
    mailbox.unreadCountRefreshGeneration++
    forgetDriftStreaks(mailbox.unread, registered.id)
  }

  await trackRemoval(platform, () => removeOnServer(mailbox, removal))
  if (!isSameSession()) return
  // The server has forgotten the account's place. In the cached order, it would get that place again when it is added.
  api.clearAccountOrderCache()
  // A list that was answered before the removal must not install the account again.
  mailbox.accountsRefreshGeneration++
  const accountId = registered?.id ?? (await _findPersistedAccountId(mailbox, email, platform))
  if (!isSameSession()) return

  const hasOthers = listKnownAccounts(mailbox).some(({ id }) => id !== accountId && !sharedIds.includes(id))
  // The next refresh deletes the shared mailboxes, unless it lists no account at all.
  const orphanIds = hasOthers ? [] : sharedIds
  const [isMailDeleted] = await Promise.all([
    accountId !== null && stopAndDeleteMail(mailbox, accountId, platform),
    removeLogin(),
    ...orphanIds.map(id => stopAndDeleteMail(mailbox, id, platform)),
  ])
  if (!isSameSession()) return
  for (const id of orphanIds) if (cache?.isAccountRemoved(id)) forgetAccount(mailbox, id, platform)
  // The account was added again meanwhile, so settings and gates are those of the new one.
  if (accountId !== null && cache?.isAccountRemoved(accountId) === false) return
  const isForgotten = accountId !== null && forgetAccount(mailbox, accountId, platform)

  log.info('removeAccount done', { email, platform, clearedLocal: isMailDeleted && isForgotten })
  mailbox.sendToRenderers('mail', 'onAccountsChanged', undefined)
  void refreshAccountsFromServer(mailbox, { force: true, reason: 'account-removed' })
}

/**
 * Lists the ids of the shared mailboxes that go with the account, also when the server has already forgotten them. Two
 * providers can know the same address.
 */
const listSharedThrough = async (
  mailbox: MailboxContext,
  { email, platform }: AccountRemoval,
): Promise<readonly string[]> => {
  const stored = await mailbox.storage?.getAccounts().catch(() => null)
  const accounts: readonly SharedPlace[] = stored ?? listKnownAccounts(mailbox)
  return accounts
    .filter(
      account =>
        account.isShared &&
        sameEmail(account.sharedOwnerEmail, email) &&
        account.platform.toLowerCase() === platform.toLowerCase(),
    )
    .map(({ id }) => id)
}

const trackRemoval = async (platform: string, remove: () => Promise<void>): Promise<void> => {
  const provider = canonicalPlatform(platform) ?? 'other'
  trackEvent('account_remove_started', { provider })
  try {
    await remove()
  } catch (error) {
    if (isUnprovenRemoval(error)) trackEvent('account_remove_unconfirmed', { provider })
    else trackEvent('account_remove_failed', { provider, reason: errorNameOf(error) })
    throw error
  }
  trackEvent('account_remove_succeeded', { provider })
}

/** Returns false when the mail has stayed; the next refresh deletes it then. */
const stopAndDeleteMail = async (
  mailbox: MailboxContext,
  accountId: string,
  platform: string,
): Promise<boolean> => {
  unregisterAccount(mailbox, accountId)
  mailbox.opsService
    ?.disconnectAccount(accountId)
    .catch(error =>
      mailbox.log.warn('removeAccount queued_intents_quarantine_deferred', { reason: errorNameOf(error) }),
    )
  try {
    await Promise.all([
      mailbox.cache?.removeAccountData(accountId),
      // The account's files cannot be told from those of the others, which are downloaded again when they are opened.
      mailbox.attachmentCache.clear(),
      dropCancelsOf(mailbox, accountId),
      mailbox.api.deleteUnfiledCopies(accountId),
    ])
    return true
  } catch (error) {
    logDeferredCleanup(mailbox, platform, error)
    return false
  }
}

/** Forgets the settings of an account, so that one that is added under the same id starts clean. */
const forgetAccount = (mailbox: MailboxContext, accountId: string, platform: string): boolean => {
  const { config, userId, log } = mailbox
  const steps = {
    clear_sidebar_order: () => config.clearSidebarFolderOrderForAccount(accountId),
    clear_calendar_sidebar_order: () => config.clearCalendarSidebarOrderForAccount(accountId),
    clear_guest_permission_defaults: () => config.clearCalendarGuestPermissionDefaultsForAccount(accountId),
    clear_ledger: () => userId !== null && config.clearMailboxHintForAccount(userId, accountId),
    drop_queued: () => _dropMailboxHintsForAccount(mailbox, accountId),
  }
  mailbox.accounts.delete(accountId)
  for (const [name, step] of Object.entries(steps)) _runMailboxHintStep(mailbox, name, step)
  try {
    mailbox.reconcileService
      ?.dropForAccount(accountId)
      .catch(error => log.warn('dropForAccount failed', { accountId, reason: error }))
    // Without this mark, the first-run screens would take the empty registry for an account that was lost.
    if (mailbox.accounts.size === 0 && userId !== null) config.markLastMailboxRemovedInApp(userId)
    clearAuthFailures(accountId)
    clearAccountFolderRejections(accountId)
    clearMessageGoneForAccount(accountId)
    return true
  } catch (error) {
    logDeferredCleanup(mailbox, platform, error)
    return false
  }
}

const logDeferredCleanup = ({ log }: MailboxContext, platform: string, error: unknown): void =>
  log.warn('removeAccount local_cleanup_deferred', { provider: platform, reason: errorNameOf(error) })
