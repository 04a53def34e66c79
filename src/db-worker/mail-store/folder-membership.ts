// Which folders hold a message. Two accounts may share one mailbox: each has rows of its own and touches no others.

import { RESTORE_PIN_SQL } from './overlay-sql.ts'
import { _normaliseFolderIdSet, parseDateMs } from './record-fields.ts'
import type { StoreContext } from './store-context.ts'

/** Makes the folders exactly these. Runs inside the caller's transaction. */
export const _writeFolderMembership = (
  store: StoreContext,
  emailId: string,
  accountId: string,
  folders: readonly string[],
  dateIso: string | null,
): void => {
  const folderIds = JSON.stringify([..._normaliseFolderIdSet(folders)])
  store
    .statement(`
      DELETE FROM email_folders
      WHERE account_id = ? AND email_id = ? AND folder_id NOT IN (SELECT value FROM json_each(?))`)
    .run(accountId, emailId, folderIds)
  store
    .statement(`
      INSERT INTO email_folders (email_id, account_id, folder_id, date_ts)
      SELECT ?, ?, value, ? FROM json_each(?) WHERE true
      ON CONFLICT DO UPDATE SET date_ts = excluded.date_ts`)
    .run(emailId, accountId, parseDateMs(dateIso), folderIds)
}

/** True as well when the write would leave the folders alone. */
export const _folderMembershipMatches = (
  store: StoreContext,
  emailId: string,
  accountId: string,
  folders: readonly string[] | null,
): boolean => {
  if (!folders?.length) return true
  const wanted = _normaliseFolderIdSet(folders)
  const present = store
    .statement('SELECT folder_id FROM email_folders WHERE account_id = ? AND email_id = ?')
    .all(accountId, emailId)
  return present.length === wanted.size && present.every(row => wanted.has(String(row.folder_id)))
}

/** The folders into which an undo is putting the message back. */
export const _restorePinnedFolders = (
  store: StoreContext,
  emailId: string,
  accountId: string,
): readonly string[] =>
  store
    .statement(RESTORE_PIN_SQL)
    .all({ email: emailId, account: accountId })
    .map(row => String(row.folder_id))

/** A server that has not yet heard of the undo must not take the message out again. */
export const _withRestorePins = (
  store: StoreContext,
  emailId: string,
  accountId: string,
  folders: readonly string[],
): readonly string[] => [...new Set([...folders, ..._restorePinnedFolders(store, emailId, accountId)])]
