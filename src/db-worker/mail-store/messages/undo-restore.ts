// Puts mail back into a folder of the cache when the user undoes a removal, and returns how far the cache of
// a folder reaches.

import { shortHash } from '#shared/telemetry/values.ts'
import type { UndoRestoreRequest, UnreadChange } from '#shared/types/op-queue.ts'
import { OUTLOOK_WELL_KNOWN_LITERALS } from '../core/outlook-folder-names.ts'
import { parseDateMs } from '../core/record-fields.ts'
import type { StoreContext } from '../core/store-context.ts'
import { writeAndUpdateCounts } from '../folders/folder-counters.ts'
import { placeInFolder } from '../folders/folder-membership.ts'
import { _rawUnreadByEmailSync } from '../folders/folder-read.ts'
import { _restoreThreadToFolderSync } from '../threads/thread-moves.ts'
import { storedEmailRow } from './row-write.ts'

export const undoRestore = (store: StoreContext) => ({
  /** Returns epoch milliseconds, or null for an empty folder. */
  getFolderCoverageOldest(accountId: string, folderId: string): number | null {
    const oldest = store.get<{ date_ts: number | null }>(
      'SELECT min(date_ts) AS date_ts FROM email_folders WHERE account_id = ? AND folder_id = ?',
      accountId || null,
      folderId || null,
    )?.date_ts
    return oldest ?? null
  },

  /**
   * Lists messages newer than a time. Leaves out those of exactly that millisecond, since the server's page
   * may have been cut among them.
   */
  getFolderEmailIdsAfter: (accountId: string, folderId: string, afterMs: number) =>
    store.all<{ emailId: string; cachedAt: string | null }>(
      `SELECT ef.email_id AS emailId, e.cached_at AS cachedAt
      FROM email_folders ef LEFT JOIN emails e ON e.id = ef.email_id
      WHERE ef.account_id = ? AND ef.folder_id = ? AND ef.date_ts > ?`,
      accountId || null,
      folderId || null,
      afterMs,
    ),

  /** Must run inside the transaction of the undo. Returns the effect on unread counts. */
  restoreForUndo(request: UndoRestoreRequest): readonly UnreadChange[] {
    const { accountId, folderId } = request
    const threadId = 'threadId' in request ? request.threadId : null
    const emailIds = 'emailIds' in request ? request.emailIds : []
    const before = _rawUnreadByEmailSync(store, { accountId, emailIds, threadId })
    if (threadId) _restoreThreadToFolderSync(store, threadId, accountId, folderId, null)
    else for (const emailId of emailIds) restoreOne(store, emailId, accountId, folderId)
    const after = _rawUnreadByEmailSync(store, { accountId, emailIds: before.emailIds })
    return changesBetween(before.rows, after.rows)
  },
})

/**
 * Restores a message at its former place in the list. One that is no longer cached comes with the next
 * synchronisation.
 */
const restoreOne = (store: StoreContext, emailId: string, accountId: string, folderId: string): void => {
  const row = emailId && accountId && folderId ? storedEmailRow(store, emailId) : undefined
  if (row) _ensureEmailInFolderSync(store, emailId, accountId, folderId, parseDateMs(row.date) || store.now())
}

/** Returns whether the message was missing there. */
export const _ensureEmailInFolderSync = (
  store: StoreContext,
  emailId: string,
  accountId: string,
  folderId: string,
  dateTs: number,
): boolean => {
  if (!emailId || !folderId) return false
  if (OUTLOOK_WELL_KNOWN_LITERALS.has(folderId)) {
    const refusal = `[OfflineCache] ensureEmailInFolder rejected literal wellKnownName email_id:${emailId} account_id:${shortHash(accountId)} folder_id:${folderId} resolve it with resolveOutlookFolderGuid first`
    if (!store.isProduction) throw new Error(refusal)
    store.log.warn(refusal)
    return false
  }
  const isThere = store.get(
    'SELECT 1 FROM email_folders WHERE account_id = ? AND email_id = ? AND folder_id = ?',
    accountId,
    emailId,
    folderId,
  )
  if (isThere) {
    store.log.debug(
      `[OfflineCache] ensureEmailInFolder no-op email_id:${emailId} folder_id:${folderId} account_id:${shortHash(accountId)} (already mapped)`,
    )
    return false
  }
  store.log.debug('[OfflineCache] ensureEmailInFolder inserted', {
    emailId,
    folderId,
    accountId: shortHash(accountId),
    dateTs,
  })
  writeAndUpdateCounts(store, [emailId], () =>
    placeInFolder(store, accountId, folderId, [{ emailId, dateTs }]),
  )
  return true
}

const changesBetween = (
  before: readonly UnreadChange[],
  after: readonly UnreadChange[],
): readonly UnreadChange[] => {
  const changes = new Map<string, UnreadChange>()
  const add = (row: UnreadChange, sign: 1 | -1): void => {
    const key = [row.emailId, row.accountId, row.folderId].join('\0')
    changes.set(key, { ...row, unread: (changes.get(key)?.unread ?? 0) + sign * row.unread })
  }
  for (const row of before) add(row, -1)
  for (const row of after) add(row, 1)
  return [...changes.values()].filter(({ unread }) => unread !== 0)
}
