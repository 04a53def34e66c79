// What the migrations ask and do with whole tables. Names of tables and columns stand in these statements as text, so
// only names from the code and from SQLite's own catalogue may come here.

import type { DatabaseSync } from 'node:sqlite'

export const hasTable = (connection: DatabaseSync, name: string): boolean =>
  connection.prepare(`SELECT 1 FROM sqlite_schema WHERE type = 'table' AND name = ?`).get(name) !== undefined

/** Empty for a table that does not exist. */
export const columnsOf = (connection: DatabaseSync, table: string): readonly string[] =>
  connection
    .prepare('SELECT name FROM pragma_table_info(?)')
    .all(table)
    .map(({ name }) => String(name))

/** The columns that both tables have, in the order of the first and ready for a statement. */
const sharedColumns = (connection: DatabaseSync, from: string, to: string): string => {
  const known = new Set(columnsOf(connection, to))
  return columnsOf(connection, from)
    .filter(column => known.has(column))
    .map(column => `"${column}"`)
    .join(', ')
}

/** Columns added over the years stand in different places, so they are matched by name. Rows that are there stay. */
export const copyRows = (connection: DatabaseSync, from: string, to: string): number => {
  const columns = sharedColumns(connection, from, to)
  const copy = `INSERT OR IGNORE INTO ${to} (${columns}) SELECT ${columns} FROM ${from} ORDER BY rowid`
  return Number(connection.prepare(copy).run().changes)
}

/**
 * Keys and constraints of a table can only be changed by making it anew. Its indexes, and a table that is missing, come
 * with the schema text.
 */
export const rebuildTable = (connection: DatabaseSync, table: string, definition: string): void => {
  if (!hasTable(connection, table)) return
  const next = `${table}_new`
  connection.exec(`CREATE TABLE IF NOT EXISTS ${next} (${definition})`)
  copyRows(connection, table, next)
  connection.exec(`DROP TABLE ${table}; ALTER TABLE ${next} RENAME TO ${table}`)
}
