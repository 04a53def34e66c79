// Computes the badges that must differ from the server's last count: those of folders that are being marked as read,
// and those that waiting changes, or changes that no count contains yet, have moved.

import { findFolderById } from '#shared/mail/folder-tree.ts'
import type { FolderUnread, FolderUnreadOverrides } from '#shared/types/mail-lists.ts'
import type { OpStatuses } from '../../sync/unread-ledger/debts.ts'
import { sumByKey, toLedgerKey } from '../../sync/unread-ledger/raw-unread.ts'
import { isCountedFromCache } from '../folder-lookups.ts'
import type { MailboxContext } from '../mailbox-context.ts'
import { listActiveFolderReadOps } from './folder-read.ts'

const READ_ATTEMPTS = 3
export const QUIESCE_MS = 1000

/** Fails when the ledger keeps changing during every attempt to read it. */
export const listFolderUnreadOverrides = async (mailbox: MailboxContext): Promise<FolderUnreadOverrides> => {
  if (!mailbox.storage) return { revision: 0, overrides: [] }
  let failure: unknown
  for (let attempt = 0; attempt < READ_ATTEMPTS; attempt++) {
    try {
      return await readOverrides(mailbox)
    } catch (error) {
      failure = error
    }
  }
  throw failure instanceof Error ? failure : new Error('folder unread overrides unavailable')
}

/** Reads the status of the changes behind unconfirmed debts. A change without a row is missing. */
export const _readDebtOpStatuses = async ({
  storage,
  unreadCorrections,
}: MailboxContext): Promise<OpStatuses> => {
  const opIds = unreadCorrections.unconfirmedOpIds()
  const rows = storage && opIds.length > 0 ? await storage.opQueueStatuses(opIds) : []
  return new Map(
    rows.map(({ id, status }) => [id, status === 'queued' || status === 'running' ? status : 'absent']),
  )
}

/** Returns by how much the account's waiting changes will move each folder's count. Empty after a failure. */
const readProjections = async (
  { storage, log }: MailboxContext,
  accountId: string,
): Promise<readonly FolderUnread[]> => {
  try {
    const deltas = (await storage?.pendingUnreadDeltaByFolder(accountId)) ?? []
    return deltas.map(({ folderId, delta }) => ({ accountId, folderId, unread: delta }))
  } catch (error) {
    log.warn('unread projection failed', { accountId, reason: error })
    return []
  }
}

const readOverrides = async (mailbox: MailboxContext): Promise<FolderUnreadOverrides> => {
  const ledger = mailbox.unreadCorrections
  // No `await` may come between the second test and the version, because a write could begin unseen.
  if (!(await ledger.waitForQuiescence(QUIESCE_MS)) || !ledger.isQuiescent())
    throw new Error('unread ledger not quiescent')
  const version = ledger.ledgerVersion()
  const revision = ledger.nextRevision()

  const opStatuses = await _readDebtOpStatuses(mailbox)
  const masks: FolderUnread[] = []
  const projections: FolderUnread[] = []
  for (const accountId of [...mailbox.accounts.keys()]) {
    masks.push(...(await _listMaskedFolderUnread(mailbox, accountId)))
    projections.push(...(await readProjections(mailbox, accountId)))
  }
  // A commit that has landed between these reads would count twice, or not at all.
  if (ledger.ledgerVersion() !== version) throw new Error('unread ledger moved during read')

  ledger.pruneUnconfirmed(opStatuses)
  const debts = [...ledger.debtByFolder()].map(([key, unread]) => {
    const [accountId = '', folderId = ''] = key.split('\0')
    return { accountId, folderId, unread }
  })
  return { revision, overrides: _composeFolderUnreadOverrides(mailbox, masks, [...projections, ...debts]) }
}

const _listMaskedFolderUnread = async (
  mailbox: MailboxContext,
  accountId: string,
): Promise<readonly FolderUnread[]> => {
  const { storage, log } = mailbox
  if (!storage) return []
  const reads = await listActiveFolderReadOps(mailbox, accountId)
  const masks: FolderUnread[] = []
  for (const folderId of new Set(reads.map(read => read.folderId))) {
    try {
      masks.push({ accountId, folderId, unread: await storage.countUnreadInFolder(accountId, folderId) })
    } catch (error) {
      log.warn('masked folder count failed', { accountId, reason: error })
    }
  }
  return masks
}

const _composeFolderUnreadOverrides = (
  mailbox: MailboxContext,
  masks: readonly FolderUnread[],
  corrections: readonly FolderUnread[],
): readonly FolderUnread[] => {
  const maskedKeys = new Set(masks.map(toLedgerKey))
  const corrected = [...sumByKey(corrections)].flatMap(
    ([key, { accountId, folderId, unread: correction }]) => {
      if (maskedKeys.has(key) || isCountedFromCache(mailbox, accountId, folderId)) return []
      const base = findFolderById(mailbox.accounts.get(accountId), folderId)?.unreadCount
      return base === undefined ? [] : { accountId, folderId, unread: Math.max(0, base + correction) }
    },
  )
  return [...masks, ...corrected]
}
