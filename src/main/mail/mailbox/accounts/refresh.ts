// Asks the backend which accounts the user has. A failure never removes an account, a folder or a stored row.

import { folderForLog } from '#shared/telemetry/values.ts'
import type { Account } from '#shared/types/account.ts'
import { _reviveRecentlyCreatedFolders } from '../changes/folder-creation.ts'
import { listTopLevelFolders } from '../folder-lookups.ts'
import { captureSessionLease } from '../leases.ts'
import type { MailboxContext } from '../mailbox-context.ts'
import { _carryForwardFolders, carryForwardSettings } from './carry-forward.ts'
import {
  _emptyFolderMailAccountIds,
  _handleEmptyFolderRecovery,
  _scheduleEmptyFolderRefetch,
} from './empty-folders.ts'
import { _detectDuplicateMailboxes } from './hints/duplicate-mailboxes.ts'
import { noteAccountsRefreshed } from './hints/mailbox-hints.ts'
import { _listStoredAccounts } from './hydration.ts'
import { listKnownAccounts } from './lookups.ts'
import { _pruneOrphanedAccountRows } from './orphaned-rows.ts'
import { registerAccounts } from './registry.ts'
import {
  _liftDisconnectBlocksIfBindPending,
  _noteImapValidations,
  _noteServerSignIns,
  _retryRevalidatedAccounts,
  _reviveReappearedAccounts,
} from './revival.ts'
import { removalKeyOf } from './server-removal.ts'
import { fileWrittenMail } from './stand-in-folders.ts'
import { _repairVanishedFolders } from './vanished-folders.ts'

const ACCOUNTS_REFRESH_MIN_INTERVAL_MS = 60_000
const ACCOUNTS_REFRESH_BACKOFF_BASE_MS = 15_000
const ACCOUNTS_REFRESH_BACKOFF_CAP_MS = 5 * 60_000
/** Reasons that also renew the folders: the user or a server's refusal says that the known ones are out of date. */
const FOLDER_REASONS: ReadonlySet<string> = new Set(['manual', 'folder-vanished'])
/** Reasons that also renew the order of the accounts, which the user may have changed on another device meanwhile. */
const RETURN_REASONS: ReadonlySet<string> = new Set(['manual', 'window-focus'])
const BIND_REFRESH_REASONS: ReadonlySet<string> = new Set(['oauth-bind', 'imap-smtp-connected'])

export type AccountsRefreshOptions = Readonly<{
  /** Ignores the minimum interval and the back-off, and never takes the answer of a request that was already made. */
  force?: boolean
  /** Names the trigger in the log. */
  reason?: string
}>

/**
 * Refreshes the accounts, and returns the registry as it is afterwards. Never fails: only a success moves
 * `lastAccountsRefreshAt`.
 */
export const refreshAccountsFromServer = async (
  mailbox: MailboxContext,
  { force = false, reason = 'unknown' }: AccountsRefreshOptions = {},
): Promise<readonly Account[]> => {
  const { log, accountsRefreshInFlight: running } = mailbox
  if (BIND_REFRESH_REASONS.has(reason)) mailbox.disconnectRecheckPending = true
  // Without a cache the mailbox is still opening, and the opening ends with a refresh of its own.
  if (mailbox.userId === null || !mailbox.cache) {
    log.debug('refreshAccountsFromServer skipped', { reason, cause: 'no_session' })
    return listKnownAccounts(mailbox)
  }
  if (!force && isTooEarly(mailbox, reason)) return listKnownAccounts(mailbox)

  if (force && running) {
    log.debug('refreshAccountsFromServer awaiting in-flight before forced refresh', { reason })
    const isSameSession = captureSessionLease(mailbox)
    await running
    if (!isSameSession()) return discard(mailbox, reason, 'session_changed_while_waiting')
  }
  return mailbox.accountsRefreshInFlight ?? startRefresh(mailbox, reason)
}

/** Keeps accounts that were just added through a list that the backend answers before it has caught up. */
export const _withAccountsPreservedDuringRefresh = async <Result>(
  { accountsRefreshPreserveLeases: leases }: MailboxContext,
  accountIds: readonly string[],
  action: () => Promise<Result>,
): Promise<Result> => {
  const holder = Symbol('preserve lease')
  for (const accountId of accountIds) leases.getOrInsertComputed(accountId, () => new Set()).add(holder)
  try {
    return await action()
  } finally {
    for (const accountId of accountIds) {
      const holders = leases.get(accountId)
      holders?.delete(holder)
      if (holders?.size === 0) leases.delete(accountId)
    }
  }
}

/** Sorts accounts. Those that the order does not name come last, as they were. */
export const sortAccountsByOrder = (
  accounts: readonly Account[],
  order: readonly string[],
): readonly Account[] => {
  const rankOf = ({ id }: Account) => (order.includes(id) ? order.indexOf(id) : order.length)
  return accounts.toSorted((one, other) => rankOf(one) - rankOf(other))
}

const isTooEarly = (mailbox: MailboxContext, reason: string): boolean => {
  const now = mailbox.now()
  const remainingMs = mailbox.accountsRefreshBackoffUntil - now
  // A rest that is longer than any back-off, or an age below zero, means that the system's clock was set back.
  if (remainingMs > 0 && remainingMs <= ACCOUNTS_REFRESH_BACKOFF_CAP_MS) {
    mailbox.log.debug('refreshAccountsFromServer backing_off', {
      reason,
      remainingMs,
      streak: mailbox.accountsRefreshFailureStreak,
    })
    return true
  }
  const ageMs = now - mailbox.lastAccountsRefreshAt
  if (ageMs < 0 || ageMs >= ACCOUNTS_REFRESH_MIN_INTERVAL_MS) return false
  mailbox.log.debug('refreshAccountsFromServer throttled', { reason, ageMs })
  return true
}

const startRefresh = (mailbox: MailboxContext, reason: string): Promise<readonly Account[]> => {
  const refresh = runRefresh(mailbox, reason).finally(() => {
    if (mailbox.accountsRefreshInFlight === refresh) mailbox.accountsRefreshInFlight = null
  })
  mailbox.accountsRefreshInFlight = refresh
  return refresh
}

const runRefresh = async (mailbox: MailboxContext, reason: string): Promise<readonly Account[]> => {
  const { api, log, disconnectRecheckPending: wasBindPending } = mailbox
  const generation = ++mailbox.accountsRefreshGeneration
  const isSameSession = captureSessionLease(mailbox)
  try {
    const [listed, order] = await Promise.all([
      api.listAccounts({
        includeFolders: true,
        includeGroups: true,
        renewFolders: FOLDER_REASONS.has(reason),
        readKnown: async () => [...(await _listStoredAccounts(mailbox)), ...listKnownAccounts(mailbox)],
      }),
      api.getAccountOrder({ renew: RETURN_REASONS.has(reason) }).catch(error => {
        log.warn('getAccountOrder failed, falling back to server order', { err: error })
        return []
      }),
    ])
    if (!isSameSession() || generation !== mailbox.accountsRefreshGeneration)
      return discard(mailbox, reason, 'session_changed')

    const merged = sortAccountsByOrder(mergeWithRegistry(mailbox, listed, reason), order)
    recordProviderOutages(mailbox, listed)
    const withFolders = _carryForwardFolders(log, mailbox.accounts, merged)
    const incoming = _reviveRecentlyCreatedFolders(mailbox, withFolders)
    _liftDisconnectBlocksIfBindPending(mailbox, reason, incoming, wasBindPending)
    const revalidated = _noteImapValidations(mailbox, listed)
    const renewed = revalidated.union(_noteServerSignIns(mailbox, listed))
    const previousIds = mailbox.serverListedAccountIds
    _reviveReappearedAccounts(mailbox, listed, revalidated)
    const previous = mailbox.accounts
    const previousEmptyIds = _emptyFolderMailAccountIds(previous.values())
    registerAccounts(mailbox, _retryRevalidatedAccounts(mailbox, incoming, renewed))
    void _repairVanishedFolders(mailbox, previous)
    void fileWrittenMail(mailbox, previous)
    _handleEmptyFolderRecovery(mailbox, previousEmptyIds, mailbox.accounts.values())
    clearRemovalRecord(mailbox, listed)
    // The removal has failed, and must not speed up the clean-up when a later list lacks the account.
    for (const account of listed) mailbox.unconfirmedAccountRemovals.delete(removalKeyOf(account))
    const accounts = announceAccounts(mailbox)
    mailbox.lastAccountsRefreshAt = mailbox.now()
    mailbox.accountsRefreshFailureStreak = 0
    mailbox.accountsRefreshBackoffUntil = 0
    noteAccountsRefreshed(mailbox)
    log.info(
      `refreshAccountsFromServer ok reason:${reason} count:${accounts.length} ${summarizeUnread(mailbox)}`,
    )
    // An account was added on another device, or by a consent whose answer was lost. The calendar asks again only when
    // told.
    if (previousIds && accounts.some(({ id }) => !previous.has(id)))
      mailbox.sendToRenderers('mail', 'onAccountsChanged', undefined)
    _detectDuplicateMailboxes(mailbox, accounts)
    await _pruneOrphanedAccountRows(mailbox, accounts, previousIds, reason)
    return accounts
  } catch (error) {
    // Checked first, because the back-off must not hold up a user who has signed in since.
    if (!isSameSession()) return discard(mailbox, reason, 'session_changed_after_failure')
    const backoffMs = armBackoff(mailbox)
    log.warn('refreshAccountsFromServer failed', {
      reason,
      err: error,
      streak: mailbox.accountsRefreshFailureStreak,
      backoffMs,
    })
    _scheduleEmptyFolderRefetch(mailbox, _emptyFolderMailAccountIds(mailbox.accounts.values()))
    // The next regular refresh can be minutes away, and until then the user would seem to have no mail.
    if (mailbox.accounts.size === 0)
      mailbox.emptyFolderRefetchTimer.arm(backoffMs, mailbox.emptyFolderRecovery.refetchAccounts)
    const accounts = listKnownAccounts(mailbox)
    // Not announced as the server's list: a user whose list could not be read would seem to have no account.
    mailbox.sendToRenderers('mail', 'onAccountsUpdated', { accounts })
    return accounts
  }
}

const mergeWithRegistry = (
  mailbox: MailboxContext,
  listed: readonly Account[],
  reason: string,
): readonly Account[] => {
  const merged = listed.map(account => carryForwardSettings(mailbox.accounts.get(account.id), account))
  const listedEmails = new Set(listed.map(({ email }) => email.toLowerCase()))
  for (const accountId of mailbox.accountsRefreshPreserveLeases.keys()) {
    const account = mailbox.accounts.get(accountId)
    if (!account || listed.some(({ id }) => id === accountId)) continue
    // The backend's row replaces the provisional one, under whatever id.
    if (account.provisional && listedEmails.has(account.email.toLowerCase())) continue
    merged.push(account)
    mailbox.log.warn('refreshAccountsFromServer preserved missing account', { reason, accountId })
  }
  return merged
}

const recordProviderOutages = ({ rateLimitGate }: MailboxContext, listed: readonly Account[]): void => {
  for (const { id, platform, providerDegraded, providerDegradedReason } of listed) {
    if (!providerDegraded) continue
    const reason = providerDegradedReason || 'provider_timeout'
    rateLimitGate.recordProviderOutage(id, { provider: platform, reason, backoff: false })
  }
}

/**
 * Forgets that the user had removed their last account. They have one again, so a later loss of it is to be explained
 * and not taken for a first run.
 */
const clearRemovalRecord = ({ config, userId, log }: MailboxContext, listed: readonly Account[]): void => {
  if (listed.length === 0 || userId === null) return
  try {
    config.clearLastMailboxRemovedInApp(userId)
  } catch (error) {
    log.warn('clearing the last-mailbox removal record failed', { reason: error })
  }
}

const announceAccounts = (mailbox: MailboxContext): readonly Account[] => {
  const accounts = listKnownAccounts(mailbox)
  mailbox.sendToRenderers('mail', 'onAccountsUpdated', { accounts, source: 'server' })
  return accounts
}

const armBackoff = (mailbox: MailboxContext): number => {
  const earlierFailures = mailbox.accountsRefreshFailureStreak++
  const ceilingMs = Math.min(
    ACCOUNTS_REFRESH_BACKOFF_CAP_MS,
    ACCOUNTS_REFRESH_BACKOFF_BASE_MS * 2 ** earlierFailures,
  )
  const backoffMs = Math.round(((1 + Math.random()) * ceilingMs) / 2)
  mailbox.accountsRefreshBackoffUntil = mailbox.now() + backoffMs
  return backoffMs
}

const discard = (mailbox: MailboxContext, reason: string, cause: string): readonly Account[] => {
  mailbox.log.info('refreshAccountsFromServer discarded', { reason, cause })
  return listKnownAccounts(mailbox)
}

const summarizeUnread = (mailbox: MailboxContext): string =>
  listKnownAccounts(mailbox)
    .map(account => {
      const folders = listTopLevelFolders(mailbox, account.id)
        .filter(
          ({ unreadCount, wellKnownName }) => unreadCount > 0 || wellKnownName?.toLowerCase() === 'inbox',
        )
        .map(
          ({ id, wellKnownName, unreadCount }) =>
            `${folderForLog(id)}|${wellKnownName || '-'}|${unreadCount}`,
        )
      return `${account.id}:[${folders.join(',')}]`
    })
    .join(' ')
