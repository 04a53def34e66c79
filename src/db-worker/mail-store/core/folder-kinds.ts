// Stores which folders are an account's trash and spam, so that reads can leave them out without reading its
// folder tree.

import type { DatabaseSync } from 'node:sqlite'
import { FOLDER_MATCHERS } from '#shared/mail/folders.ts'
import { isRecord, listOf } from '#shared/outside-values.ts'
import type { Folder } from '#shared/types/account.ts'
import type { Log } from '#shared/types/log.ts'
import { inTransaction } from '../../transaction.ts'
import { queriesOn } from './queries.ts'
import type { StoreContext } from './store-context.ts'
import { storedValue } from './stored-json.ts'

const isInNoFolderOf = (kinds: string): string => `
  NOT EXISTS (SELECT 1 FROM email_folders held JOIN folder_kinds kind USING (account_id, folder_id)
    WHERE held.email_id = emails.id AND held.account_id = emails.account_id AND (${kinds}))`

/** Condition on rows of `emails`: the message is not in spam, where senders pretend to be somebody else. */
export const IS_OUTSIDE_SPAM = isInNoFolderOf('kind.is_spam = 1')
/**
 * Condition on rows of `emails`: the message is neither in spam nor in the trash, which can hold deleted
 * spam.
 */
export const IS_OUTSIDE_BINS = isInNoFolderOf('kind.is_spam = 1 OR kind.is_trash = 1')

const OUTSIDE_BINS_SQL = `SELECT id FROM emails WHERE id = ? AND ${IS_OUTSIDE_BINS}`

export const _isOutsideBins = (store: StoreContext, emailId: string): boolean =>
  store.get(OUTSIDE_BINS_SQL, emailId) !== undefined

type Statements = Pick<DatabaseSync, 'prepare'>

/**
 * Returns only the top level: a nested folder is the user's own, whatever its name. Older versions stored
 * one bare list.
 */
export const _flattenFolders = (folders: unknown): readonly Folder[] => {
  const lists = isRecord(folders) ? [folders.primary, folders.more] : [folders]
  return lists.flatMap(list =>
    listOf(list as readonly unknown[]).filter(isRecord),
  ) as readonly unknown[] as Folder[]
}

/** Returns how many folders it has written. For a folder that is listed twice, the last entry counts. */
const putFolderKinds = (statements: Statements, accountId: string, folders: readonly Folder[]): number => {
  const put = statements.prepare(`
    INSERT INTO folder_kinds (account_id, folder_id, is_trash, is_spam) VALUES (?, ?, ?, ?)
    ON CONFLICT DO UPDATE SET is_trash = excluded.is_trash, is_spam = excluded.is_spam`)
  const known = folders.filter(({ id }) => typeof id === 'string' && id !== '')
  for (const folder of known) {
    put.run(accountId, folder.id, Number(FOLDER_MATCHERS.trash(folder)), Number(FOLDER_MATCHERS.spam(folder)))
  }
  return known.length
}

/** Must run in the transaction that stores the account. */
export const _syncFolderKindsForAccount = (
  statements: Statements,
  accountId: string,
  folders: readonly Folder[],
): void => {
  statements.prepare('DELETE FROM folder_kinds WHERE account_id = ?').run(accountId)
  putFolderKinds(statements, accountId, folders)
}

export const _backfillFolderKinds = (connection: DatabaseSync, log: Log): void => {
  const accounts = queriesOn(connection).all<{ id: string; folders_json: string }>(
    'SELECT id, folders_json FROM accounts WHERE folders_json IS NOT NULL',
  )
  if (accounts.length === 0) return
  const written = inTransaction(connection, () =>
    accounts.reduce(
      (sum, { id, folders_json }) =>
        sum + putFolderKinds(connection, id, _flattenFolders(storedValue(folders_json))),
      0,
    ),
  )
  log.info('[OfflineCache] folder_kinds backfill', { accounts: accounts.length, folders: written })
}
