// Checks that the tables are defined as expected. SQLite notices a damaged definition only when its text no
// longer parses: one changed letter in the name of a column or a tokenizer passes, and fails every later
// statement that needs it.

import { DatabaseSync } from 'node:sqlite'
import { queriesOn } from '../core/queries.ts'
import { SCHEMA_SQL } from './schema.ts'

const COLUMNS_SQL = `
  SELECT tables.name, group_concat('[' || columns.name || ']') AS columns
  FROM sqlite_schema tables, pragma_table_info(tables.name) columns
  WHERE tables.type = 'table' GROUP BY tables.name`

/**
 * Throws SQLite's own error unless the file has every column of the present schema and a working text index.
 */
export const probeTableDefinitions = (connection: DatabaseSync): void => {
  for (const { name, columns } of listExpectedTables()) connection.prepare(`SELECT ${columns} FROM ${name}`)
  connection.prepare(`SELECT 1 FROM email_fts WHERE email_fts MATCH 'probe' LIMIT 1`).get()
}

const listExpectedTables = () => {
  using reference = new DatabaseSync(':memory:')
  reference.exec(SCHEMA_SQL)
  return queriesOn(reference).all<{ name: string; columns: string }>(COLUMNS_SQL)
}
