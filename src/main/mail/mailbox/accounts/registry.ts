// Installs a list of accounts and hands it to everything that keeps state for each of them.

import { getAuthBlockReason, isAccountAuthBlocked } from '#main/mail-api/direct/auth-failure-gate.ts'
import type { Account, Folder } from '#shared/types/account.ts'
import type { AccountSnapshot, FolderSnapshot } from '../../sync/sync-types.ts'
import type { MailboxContext } from '../mailbox-context.ts'
import { _reconcileLongPollHealth } from '../stream-health.ts'
import { _keepFrozenFolderUnread } from '../unread/frozen-unread.ts'
import { forgetCalibrations, forgetDriftStreaks } from '../unread/unread-state.ts'
import { settleLandedAttempt } from './adding/attempt-ends.ts'
import { _noteMailboxHintInputs, _runMailboxHintStep } from './hints/mailbox-hints.ts'
import { listKnownAccounts } from './lookups.ts'

/** Registers the accounts, which must be in display order. The caller tells the windows. */
export const registerAccounts = (mailbox: MailboxContext, incoming: readonly Account[]): void => {
  const { accounts: previous, api, cache, log } = mailbox
  for (const { id } of incoming) if (!previous.has(id)) cache?.registerAccount(id)
  settleLandedAttempt(mailbox, incoming.map(flagWhenBlocked))
  mailbox.unreadCountRefreshGeneration += 1
  const keepCounts = (account: Account) =>
    _keepFrozenFolderUnread(mailbox.unreadCorrections, account, previous.get(account.id))
  mailbox.accounts = new Map(incoming.map(account => [account.id, flagWhenBlocked(keepCounts(account))]))

  _runMailboxHintStep(mailbox, 'note_inputs', () =>
    _noteMailboxHintInputs(mailbox, previous, mailbox.accounts),
  )

  const accounts = listKnownAccounts(mailbox)
  for (const account of accounts) startQueueWorker(mailbox, account)
  for (const accountId of previous.keys()) {
    forgetCalibrations(mailbox.unread, accountId)
    if (mailbox.accounts.has(accountId)) continue
    forgetDriftStreaks(mailbox.unread, accountId)
    mailbox.nextSnoozeRepairAt.delete(accountId)
    mailbox.unreadCorrections.dropAccount(accountId)
    mailbox.opsService
      ?.removeFiber(accountId)
      .catch(error => log.warn('removeFiber failed', { accountId, reason: error }))
    api.suspendNativeAccount(accountId)
  }

  mailbox.syncManager?.setMailboxAccounts(accounts.map(toAccountSnapshot))
  cache
    ?.setAccountsMetaWithPersist(accounts)
    .catch(error => log.warn('persisting the accounts failed', { reason: error }))
  // The stream is needed without any account too, because it brings the reminders of calendars. Before the first list a
  // wake has no target.
  mailbox.longPollService?.setActive(accounts.length > 0 || mailbox.serverListedAccountIds !== null)
  mailbox.longPollService?.start()
  _reconcileLongPollHealth(mailbox)
}

/**
 * Removes an account from the registry and ends its leases, so work that is on its way writes nothing more. The caller
 * ends its queue.
 */
export const unregisterAccount = (mailbox: MailboxContext, accountId: string): void => {
  mailbox.accounts.delete(accountId)
  mailbox.syncManager?.removeAccount(accountId)
  mailbox.unreadCorrections.dropAccount(accountId)
  forgetCalibrations(mailbox.unread, accountId)
  forgetDriftStreaks(mailbox.unread, accountId)
  // The server forgets the snoozes of a removed account, and this device would go on hiding them after its return.
  mailbox.nextSnoozeRepairAt.delete(accountId)
}

/**
 * Marks a blocked account as one that needs a new sign-in. Against an organisation's block a sign-in does not help, so
 * that one never asks for it.
 */
const flagWhenBlocked = (account: Account): Account =>
  isAccountAuthBlocked(account.id) && getAuthBlockReason(account.id) !== 'tenant_resource_disabled'
    ? { ...account, needsReauth: true }
    : account

const startQueueWorker = ({ opsService }: MailboxContext, { id, email, needsReauth }: Account): void => {
  opsService?.ensureFiberFor(id, email)
  if (!needsReauth && !isAccountAuthBlocked(id)) opsService?.resumeAfterReauth(id)
}

const toAccountSnapshot = ({ id, email, platform, folders, groups }: Account): AccountSnapshot => ({
  id,
  email,
  platform,
  type: platform,
  ...(folders && {
    folders: {
      primary: folders.primary?.map(toFolderSnapshot) ?? [],
      more: folders.more?.map(toFolderSnapshot) ?? [],
    },
  }),
  ...(groups && { groups: groups.map(({ id, displayName, email }) => ({ id, displayName, email })) }),
})

const toFolderSnapshot = ({ id, name, wellKnownName }: Folder): FolderSnapshot => ({
  id,
  name,
  ...(wellKnownName && { well_known_name: wellKnownName }),
})
