// Stores the user's accounts as last known, so that a start does not wait for the server.

import { isRecord } from '#shared/outside-values.ts'
import { shortHash } from '#shared/telemetry/values.ts'
import { inTransaction } from '../../transaction.ts'
import { _flattenFolders, _syncFolderKindsForAccount } from '../core/folder-kinds.ts'
import type { StoreContext } from '../core/store-context.ts'
import { damagedCopyOf, removeDatabase } from '../file/damaged-file.ts'
import { _invalidateBaseCounts } from '../folders/folder-counters.ts'
import {
  type AccountRow,
  accountFromRow,
  accountToRow,
  type IncomingAccount,
  type StoredAccount,
} from './account-row.ts'

const accountUpsertSql = (row: AccountRow): string => {
  const columns = Object.keys(row)
  const replaced = columns.filter(column => column !== 'id' && column !== 'promo_signature_enabled')
  return `
    INSERT INTO accounts (${columns.join(', ')}) VALUES (${columns.map(column => `:${column}`).join(', ')})
    ON CONFLICT (id) DO UPDATE SET ${replaced.map(column => `${column} = excluded.${column}`).join(', ')},
      promo_signature_enabled = coalesce(excluded.promo_signature_enabled, promo_signature_enabled)`
}

const hasId = (account: unknown): account is IncomingAccount & Readonly<{ id: string }> =>
  isRecord(account) && typeof account.id === 'string' && account.id !== ''

const putAccounts = (store: StoreContext, accounts: readonly unknown[]): void => {
  const known = accounts.filter(hasId)
  if (known.length === 0) return
  inTransaction(store.connection, () => {
    for (const account of known) {
      const row = accountToRow(account)
      store.run(accountUpsertSql(row), row)
      _syncFolderKindsForAccount({ prepare: store.statement }, account.id, _flattenFolders(account.folders))
    }
    placeInOrder(store, [...new Set(known.map(({ id }) => id))])
  })
}

const listIds = (store: StoreContext): readonly string[] =>
  store.all<{ id: string }>('SELECT id FROM accounts ORDER BY rowid').map(({ id }) => id)

/** Stores the user's order of accounts, so that the next start can show it before the server has answered. */
const placeInOrder = (store: StoreContext, ids: readonly string[]): void => {
  const stored = listIds(store).filter(id => ids.includes(id))
  if (stored.every((id, place) => id === ids[place])) return
  for (const id of ids)
    store.run('UPDATE accounts SET rowid = (SELECT max(rowid) + 1 FROM accounts) WHERE id = ?', id)
}

/**
 * Gives messages that another account has too to that account. They stay, and many reads find them by the
 * account in their row.
 */
const REHOME_SQL = `
  UPDATE emails SET account_id = (
    SELECT ef.account_id FROM email_folders ef LEFT JOIN accounts holder ON holder.id = ef.account_id
    WHERE ef.email_id = emails.id ORDER BY holder.id IS NULL, ef.account_id LIMIT 1)
  WHERE account_id = ?`

const HELD_BY_NOBODY = `account_id = ? AND NOT EXISTS (SELECT 1 FROM email_folders WHERE email_id = emails.id)`

/**
 * Selects events of the account's calendars. No later answer would delete them, since the calendars of a
 * removed account are not asked for any more.
 */
const OF_ITS_CALENDARS = `CASE WHEN json_valid(payload) THEN payload ->> 'accountId' END = ?`

const OF_THESE = 'id IN (SELECT value FROM json_each(?))'
/** Messages that are deleted at once, which takes a tenth of a second. */
const PIECE_OF_MAIL = 500

const SYNC_TABLES = [
  'folder_cursors',
  'unread_folder_cursors',
  'flagged_folder_cursors',
  'account_sync_state',
]

export const accounts = (store: StoreContext) => ({
  setAccount(account: unknown): void {
    putAccounts(store, [account])
  },

  /** Stores accounts. Others, which are missing from the list, stay. */
  setAccounts(list: unknown): void {
    if (Array.isArray(list)) putAccounts(store, list)
  },

  getAccounts(): readonly StoredAccount[] {
    const rows = store.all<AccountRow>('SELECT * FROM accounts ORDER BY rowid')
    return rows.map(accountFromRow)
  },

  hasAccounts(): boolean {
    return store.get('SELECT 1 FROM accounts LIMIT 1') !== undefined
  },

  /**
   * Deletes a part of an account's mail, since other reads would wait for seconds while a large account is
   * deleted at once. Returns whether to continue with another part before `deleteAccount`.
   */
  deletePartOfAccount(accountId: string): boolean {
    const listed = store.all<{ email_id: string }>(
      'SELECT email_id FROM email_folders WHERE account_id = ? LIMIT ?',
      accountId,
      PIECE_OF_MAIL,
    )
    const ids = JSON.stringify(listed.map(row => row.email_id))
    inTransaction(store.connection, () => {
      // Without this, an account that is added again would not get all of its mail again.
      for (const table of SYNC_TABLES) store.run(`DELETE FROM ${table} WHERE account_id = ?`, accountId)
      store.run(
        'DELETE FROM email_folders WHERE account_id = ? AND email_id IN (SELECT value FROM json_each(?))',
        accountId,
        ids,
      )
      const condition = `${OF_THESE} AND ${HELD_BY_NOBODY}`
      store.run(
        `DELETE FROM email_fts WHERE rowid IN (SELECT rowid FROM emails WHERE ${condition})`,
        ids,
        accountId,
      )
      store.run(`DELETE FROM emails WHERE ${condition}`, ids, accountId)
    })
    _invalidateBaseCounts(store, accountId)
    return listed.length === PIECE_OF_MAIL
  },

  deleteAccount(accountId: string): void {
    const deleteFrom = (table: string, condition: string) =>
      store.run(`DELETE FROM ${table} WHERE ${condition}`, accountId)
    inTransaction(store.connection, () => {
      deleteFrom('accounts', 'id = ?')
      deleteFrom('email_folders', 'account_id = ?')
      deleteFrom('email_fts', `rowid IN (SELECT rowid FROM emails WHERE ${HELD_BY_NOBODY})`)
      deleteFrom('emails', HELD_BY_NOBODY)
      const changes = store.run(REHOME_SQL, accountId)
      if (changes) {
        store.log.info('[OfflineCache] deleteAccount kept shared rows', {
          accountId: shortHash(accountId),
          rehomed: changes,
        })
      }
      for (const table of SYNC_TABLES) deleteFrom(table, 'account_id = ?')
      deleteFrom('calendar_events', OF_ITS_CALENDARS)
      // The server counts snoozes from the start for an account that is added again, so its next snooze
      // would seem outdated. Conversations that are still hidden are compared with the server then.
      deleteFrom('thread_snooze', `account_id = ? AND state = 'resurfaced'`)
    })
    _invalidateBaseCounts(store, accountId)
    // Deletes the damaged copy, which still contains all mail of the account. What no server has was rescued
    // from it earlier.
    removeDatabase(damagedCopyOf(store.databasePath))
  },
})
