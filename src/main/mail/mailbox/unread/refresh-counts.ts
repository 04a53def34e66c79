// Brings the server's unread counts into the registry, as far as the ledger lets them in.

import { computedAtOf } from '#main/mail-api/accounts/unread-counts.ts'
import { isOutlookAccountId } from '#shared/mail/account-ids.ts'
import { flattenAccountFolders } from '#shared/mail/folder-tree.ts'
import { FOLDER_MATCHERS } from '#shared/mail/folders.ts'
import { folderForLog } from '#shared/telemetry/values.ts'
import type { Account, Folder } from '#shared/types/account.ts'
import { UNREAD_DEBT_OP_TYPES } from '#shared/types/op-kinds.ts'
import type { RefreshOptions } from '../../sync/coalesced-refresh.ts'
import type { OpStatuses } from '../../sync/unread-ledger/debts.ts'
import { listKnownAccounts } from '../accounts/lookups.ts'
import { isCountedFromCache } from '../folder-lookups.ts'
import { captureSessionLease } from '../leases.ts'
import type { MailboxContext } from '../mailbox-context.ts'
import { unreadCountsChanged } from '../read-rules.ts'
import { _armUnreadDebtFollowUp } from './count-polls.ts'
import { _confirmFolderReadsFromCounts, type ServerCounts } from './folder-read.ts'
import { _checkOutlookUnreadDrift } from './inbox-drift.ts'
import { _readDebtOpStatuses, QUIESCE_MS } from './overrides.ts'

export const UNREAD_COUNTS_MIN_INTERVAL_MS = 10_000

type Snapshot = Readonly<{
  counts: ServerCounts
  opStatuses: OpStatuses
  accountsInFlux: ReadonlySet<string>
  generation: number
}>

type Installation = Readonly<{
  accountId: string
  /** True also when a retired debt has moved a badge. */
  hasChanged: boolean
  /**
   * The counts without those that were held back. A mask that is removed because of such a count would uncover the old
   * badge.
   */
  trustedCounts: ServerCounts[string]
}>

/**
 * Refreshes the counts. A burst of callers shares one request. Those who still wait at a close fail with
 * `CoalescedRefreshReset`.
 */
export const refreshUnreadCounts = (
  mailbox: MailboxContext,
  options?: RefreshOptions,
): Promise<readonly Account[]> =>
  mailbox.userId === null ? Promise.resolve([]) : mailbox.unread.refresher.refresh(options)

export const _refreshUnreadCountsNow = async (mailbox: MailboxContext): Promise<readonly Account[]> => {
  const { api, log, sendToRenderers } = mailbox
  const isSameSession = captureSessionLease(mailbox)
  const generation = ++mailbox.unreadCountRefreshGeneration
  const isOvertaken = () => mailbox.unreadCountRefreshGeneration !== generation
  const counts = await api.getUnreadCounts()
  if (isOvertaken()) return listKnownAccounts(mailbox)
  const accountsInFlux = await findAccountsInFlux(mailbox)
  // Waits until a change that has just been answered has booked its debt.
  await mailbox.unreadCorrections.waitForQuiescence(QUIESCE_MS)
  const readStatuses = await readDebtStatusesOrWarn(mailbox)
  if (isOvertaken()) return listKnownAccounts(mailbox)

  const snapshot = {
    counts,
    generation,
    accountsInFlux,
    opStatuses: assumeOthersRunning(mailbox, readStatuses),
  }
  const installations = listKnownAccounts(mailbox).flatMap(
    account => installCounts(mailbox, account, snapshot) ?? [],
  )
  _armUnreadDebtFollowUp(mailbox)
  const trusted = Object.fromEntries(installations.map(each => [each.accountId, each.trustedCounts]))
  const hasSettledFolderRead = await _confirmFolderReadsFromCounts(mailbox, trusted, generation)

  const accounts = listKnownAccounts(mailbox)
  if (!isSameSession()) return accounts
  if (hasSettledFolderRead || installations.some(({ hasChanged }) => hasChanged))
    sendToRenderers('mail', 'onAccountsUpdated', { accounts })
  const summary = accounts.map(({ id }) => `${id}:[${describeCounts(counts[id])}]`).join(' ')
  log.info('refreshUnreadCounts ok', { accounts: accounts.length, summary })
  return accounts
}

/**
 * Finds the accounts with a change that is on its way to the server. Their counts may contain it or not, and the ledger
 * learns of it only with its commit.
 */
const findAccountsInFlux = async (mailbox: MailboxContext): Promise<ReadonlySet<string>> => {
  const { opQueueStorage, log } = mailbox
  try {
    if (!opQueueStorage || (await opQueueStorage.countByStatus()).running === 0) return new Set()
    const running = (await opQueueStorage.listOutbox()).filter(
      ({ status, opType }) => status === 'running' && UNREAD_DEBT_OP_TYPES.has(opType),
    )
    return new Set(running.map(({ accountId }) => accountId))
  } catch (error) {
    log.warn('queue status read failed', { reason: error })
    return new Set()
  }
}

/** Names every change that was asked about, also one without a row. Empty after a failure. */
const readDebtStatusesOrWarn = async (mailbox: MailboxContext): Promise<OpStatuses> => {
  const askedOpIds = mailbox.unreadCorrections.unconfirmedOpIds()
  try {
    const statuses = await _readDebtOpStatuses(mailbox)
    return new Map(askedOpIds.map(opId => [opId, statuses.get(opId) ?? 'absent']))
  } catch (error) {
    mailbox.log.warn('unread debt status read failed', { reason: error })
    return new Map()
  }
}

/**
 * Takes the other changes for running. A debt that was booked during the read, or whose status could not be read, must
 * not be dropped as abandoned.
 */
const assumeOthersRunning = ({ unreadCorrections }: MailboxContext, known: OpStatuses): OpStatuses =>
  new Map(unreadCorrections.unconfirmedOpIds().map(opId => [opId, known.get(opId) ?? 'running']))

/** Returns null for an account without counts. */
const installCounts = (
  mailbox: MailboxContext,
  account: Account,
  { counts, opStatuses, accountsInFlux, generation }: Snapshot,
): Installation | null => {
  const accountId = account.id
  const byFolder = counts[accountId]
  if (!byFolder) return null
  const folderIds = flattenAccountFolders(account.folders).map(({ id }) => id)
  // A first timed count is always installed, because without one no debt could be booked.
  const mustWait = (folderId: string) =>
    accountsInFlux.has(accountId) &&
    mailbox.unreadCorrections.isUnreadFrozen(accountId, folderId) &&
    !isCountedFromCache(mailbox, accountId, folderId)
  const { install, retired } = mailbox.unreadCorrections.installSnapshot({
    accountId,
    folderIds: folderIds.filter(id => typeof byFolder[id] === 'number' && !mustWait(id)),
    computedAt: computedAtOf(counts)[accountId],
    opStatuses,
  })
  const patch = (folder: Folder): Folder => ({
    ...folder,
    ...(install.has(folder.id) && { unreadCount: byFolder[folder.id] ?? folder.unreadCount }),
    ...(folder.children && { children: folder.children.map(patch) }),
  })
  const folders = account.folders && {
    primary: account.folders.primary?.map(patch) ?? [],
    more: account.folders.more?.map(patch) ?? [],
  }
  const inbox = folders?.primary.find(FOLDER_MATCHERS.inbox)
  const patched = { ...account, ...(folders && { folders }), unreadCount: inbox?.unreadCount ?? 0 }
  mailbox.accounts.set(accountId, patched)

  const inboxUnread = inbox && byFolder[inbox.id]
  if (inbox && inboxUnread !== undefined && isOutlookAccountId(accountId))
    void _checkOutlookUnreadDrift(mailbox, accountId, inbox.id, inboxUnread, generation)
  const trusted = Object.entries(byFolder).filter(([id]) => install.has(id) || !folderIds.includes(id))
  const hasChanged = retired > 0 || unreadCountsChanged(account, patched)
  return { accountId, hasChanged, trustedCounts: Object.fromEntries(trusted) }
}

const describeCounts = (byFolder: ServerCounts[string] = {}): string =>
  Object.entries(byFolder)
    .flatMap(([folderId, count]) => (count > 0 ? `${folderForLog(folderId)}:${count}` : []))
    .join(',')
