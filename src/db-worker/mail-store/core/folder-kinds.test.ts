/*
 * Checks how folder lists become rows of `folder_kinds`, using an in-memory database with the
 * store's own schema. One test replaces the rows of one account at a time, the other fills the
 * table from the JSON in `accounts`. Both read the table back as sorted text lines, so an expected
 * row reads as account, folder, trash flag, spam flag.
 */
import { DatabaseSync } from 'node:sqlite'
import { expect, test } from 'vitest'
import { toLogLine } from '#shared/log-line.ts'
import type { Log, LogWriter } from '#shared/types/log.ts'
import { SCHEMA_SQL } from '../file/schema.ts'
import { _backfillFolderKinds, _flattenFolders, _syncFolderKindsForAccount } from './folder-kinds.ts'

const openMemory = () => {
  const connection = new DatabaseSync(':memory:')
  connection.exec(SCHEMA_SQL)
  const kinds = () =>
    connection
      .prepare('SELECT account_id, folder_id, is_trash, is_spam FROM folder_kinds ORDER BY 1, 2')
      .all()
      .map(row => Object.values(row).join(' '))
  return { connection, kinds }
}

const trash = { id: 'T1', wellKnownName: 'deleteditems' }

/**
 * Only INBOX, SPAM and T1 can yield rows: TRASH is nested, and the last three entries of `primary`
 * are no records or have no id.
 */
const listed = {
  primary: [{ id: 'INBOX', children: [{ id: 'TRASH' }] }, { id: 'SPAM' }, null, 'odd', { name: 'no id' }],
  more: [trash],
}

test('stores trash and spam among the top-level folders of the account', () => {
  const { connection, kinds } = openMemory()
  _syncFolderKindsForAccount(connection, 'a', _flattenFolders(listed))
  // T1 comes twice, first without a well-known name. The later entry overwrites the flags, hence
  // `b T1 1 0`.
  _syncFolderKindsForAccount(connection, 'b', _flattenFolders([{ id: 'T1' }, trash]))
  expect(kinds()).toEqual(['a INBOX 0 0', 'a SPAM 0 1', 'a T1 1 0', 'b T1 1 0'])

  // A sync deletes the account's old rows first, so INBOX and SPAM disappear, and a null list
  // leaves `b` with none.
  _syncFolderKindsForAccount(connection, 'a', _flattenFolders({ primary: 'odd', more: [trash] }))
  _syncFolderKindsForAccount(connection, 'b', _flattenFolders(null))
  expect(kinds()).toEqual(['a T1 1 0'])
  connection.close()
})

test('fills the table from stored folder lists, even from malformed ones', () => {
  const { connection, kinds } = openMemory()
  const lines: string[] = []
  const log = { info: (...words: Parameters<LogWriter>) => lines.push(toLogLine(...words)) } as unknown as Log
  _backfillFolderKinds(connection, log)
  expect(lines).toEqual([])

  const put = connection.prepare('INSERT INTO accounts (id, folders_json) VALUES (?, ?)')
  put.run('a', JSON.stringify(listed))
  put.run('b', '{"primary":[')
  put.run('c', JSON.stringify([trash]))
  put.run('d', null)
  // The backfill deletes nothing, so GONE stays, while the wrong flags of T1 are overwritten.
  connection.exec(`INSERT INTO folder_kinds VALUES ('a', 'GONE', 1, 0), ('c', 'T1', 0, 1)`)
  for (let opening = 1; opening <= 2; opening++) {
    _backfillFolderKinds(connection, log)
    expect(kinds()).toEqual(['a GONE 1 0', 'a INBOX 0 0', 'a SPAM 0 1', 'a T1 1 0', 'c T1 1 0'])
    expect(lines).toHaveLength(opening)
  }
  // Account `d` is not selected because its list is null. `b` counts as an account but adds no
  // folders: 3 from `a`, 0 from `b` and 1 from `c` make 4.
  expect(lines[0]).toBe('[OfflineCache] folder_kinds backfill accounts:3 folders:4')
  connection.close()
})
