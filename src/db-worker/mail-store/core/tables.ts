// Helpers of the migrations for whole tables. Names of tables and columns are part of the SQL text here, so
// only names from the code and from SQLite's own catalogue may be passed.

import type { DatabaseSync } from 'node:sqlite'
import { queriesOn } from './queries.ts'

export const hasTable = (connection: DatabaseSync, name: string): boolean =>
  connection.prepare(`SELECT 1 FROM sqlite_schema WHERE type = 'table' AND name = ?`).get(name) !== undefined

/** Returns an empty list for a table that does not exist. */
export const columnsOf = (connection: DatabaseSync, table: string): readonly string[] =>
  queriesOn(connection)
    .all<{ name: string }>('SELECT name FROM pragma_table_info(?)', table)
    .map(({ name }) => name)

type Insertion = Readonly<{ columns: readonly string[]; sql: string }>

/**
 * Builds the SQL that copies rows of earlier versions. Columns had another order there, so they are matched
 * by name. A column that must have a value today gets its default where the old row has none. Rows that the
 * table refuses are left out.
 */
export const buildInsertion = (
  connection: DatabaseSync,
  table: string,
  present: readonly string[],
  expressionFor: (column: string) => string,
): Insertion => {
  const known = queriesOn(connection)
    .all<{ name: string; fallback: string | null }>(
      `SELECT name, iif("notnull", dflt_value, NULL) AS fallback FROM pragma_table_info(?)`,
      table,
    )
    .filter(({ name }) => present.includes(name))
  const columns = known.map(({ name }) => name)
  const values = known.map(({ name, fallback }) =>
    fallback === null ? expressionFor(name) : `coalesce(${expressionFor(name)}, ${fallback})`,
  )
  const names = columns.map(column => `"${column}"`)
  return { columns, sql: `INSERT OR IGNORE INTO ${table} (${names.join(', ')}) SELECT ${values.join(', ')}` }
}

export const copyRows = (connection: DatabaseSync, from: string, to: string): number => {
  const { sql } = buildInsertion(connection, to, columnsOf(connection, from), column => `"${column}"`)
  return queriesOn(connection).run(`${sql} FROM ${from} ORDER BY rowid`)
}

/**
 * Rebuilds a table with a new definition, the only way to change its keys and constraints. Its indexes, and
 * a table that is missing, come with the schema text.
 */
export const rebuildTable = (connection: DatabaseSync, table: string, definition: string): void => {
  if (!hasTable(connection, table)) return
  const next = `${table}_new`
  connection.exec(`CREATE TABLE IF NOT EXISTS ${next} (${definition})`)
  copyRows(connection, table, next)
  connection.exec(`DROP TABLE ${table}; ALTER TABLE ${next} RENAME TO ${table}`)
}
