// Asks for the accounts again when one has come without folders, since it can then be neither shown nor synced.
// Providers often need some seconds after an account is connected, so this happens soon, and a few times.

import { canonicalPlatform, providerKindFromAccountId } from '#shared/mail/account-ids.ts'
import { hasLoadedFolderTree } from '#shared/mail/folder-tree.ts'
import type { Account } from '#shared/types/account.ts'
import type { MailboxContext } from '../mailbox-context.ts'
import { pullInbox } from './pull-inbox.ts'

const _EMPTY_FOLDER_MAX_ATTEMPTS = 6
const FIRST_DELAY_MS = 2000
const LONGEST_DELAY_MS = 15_000

/** Lists the accounts that have no folders and no declared reason for it. */
export const _emptyFolderMailAccountIds = (accounts: Iterable<Account>): ReadonlySet<string> =>
  new Set(
    [...accounts]
      .filter(account => isMailAccount(account) && !account.needsReauth && !account.suspended)
      .filter(account => !hasLoadedFolderTree(account))
      .map(({ id }) => id),
  )

/** Must be called right after `current` was registered. `previousEmptyIds` comes from the registry before that. */
export const _handleEmptyFolderRecovery = (
  mailbox: MailboxContext,
  previousEmptyIds: ReadonlySet<string>,
  current: Iterable<Account>,
): void => {
  const emptyIds = _emptyFolderMailAccountIds(current)
  const active = mailbox.scheduler?.getActiveFolder()
  if (active && previousEmptyIds.has(active.accountId) && !emptyIds.has(active.accountId)) {
    mailbox.log.info('Folders arrived for active account; re-kicking folder refresh', {
      accountId: active.accountId,
      folderId: active.folderId,
    })
    mailbox.emptyFolderRecovery.enterFolder(active.accountId, active.folderId)
  }
  // Such an account was usually just connected, and the list of all accounts waits for its mail.
  for (const accountId of previousEmptyIds.difference(emptyIds))
    if (accountId !== active?.accountId) void pullInbox(mailbox, accountId)
  // The timer can only wait since a list failed while no account was known, and that may be for minutes.
  if (previousEmptyIds.size === 0) mailbox.emptyFolderRefetchTimer.cancel()
  _scheduleEmptyFolderRefetch(mailbox, emptyIds)
}

export const _scheduleEmptyFolderRefetch = (mailbox: MailboxContext, emptyIds: ReadonlySet<string>): void => {
  const { emptyFolderRefetchAttempts: attempts, emptyFolderRefetchTimer: timer, log } = mailbox
  const attemptsOf = (accountId: string) => attempts.get(accountId) ?? 0
  for (const accountId of attempts.keys()) if (!emptyIds.has(accountId)) attempts.delete(accountId)
  if (emptyIds.size === 0) timer.cancel()
  if (emptyIds.size === 0 || timer.isArmed) return

  const dueIds = [...emptyIds].filter(accountId => attemptsOf(accountId) < _EMPTY_FOLDER_MAX_ATTEMPTS)
  if (dueIds.length === 0) {
    log.warn(
      `Folders still missing after ${_EMPTY_FOLDER_MAX_ATTEMPTS} quick refetches; leaving it to the periodic refresh`,
      { accountIds: [...emptyIds].join(',') },
    )
    return
  }
  const fewest = Math.min(...dueIds.map(attemptsOf))
  const delayMs = Math.min(FIRST_DELAY_MS * 2 ** fewest, LONGEST_DELAY_MS)
  log.info('Folders missing on fresh account(s); quick refetch scheduled', {
    attempt: fewest + 1,
    delayMs,
    accountIds: dueIds.join(','),
  })
  timer.arm(delayMs, () => {
    for (const accountId of dueIds) attempts.set(accountId, attemptsOf(accountId) + 1)
    mailbox.emptyFolderRecovery.refetchAccounts()
  })
}

const isMailAccount = ({ id, platform }: Account): boolean =>
  canonicalPlatform(platform) !== null || providerKindFromAccountId(id) !== 'unknown'
