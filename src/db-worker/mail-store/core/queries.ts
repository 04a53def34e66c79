// Runs SQL with typed rows. SQLite cannot tell the compiler what a query returns, so the caller says it
// once, beside the query, and the row is trusted after that.

import type { DatabaseSync, SQLInputValue, StatementSync } from 'node:sqlite'

type NamedValues = Readonly<Record<string, SQLInputValue>>

/** Named values come first, positional ones after them. Bind a long list as one JSON text for `json_each`. */
type BoundValues = readonly SQLInputValue[] | readonly [NamedValues, ...SQLInputValue[]]

/**
 * Binds `limit`. With a bare parameter SQLite would plan the statement again whenever the value is bound,
 * which takes longer than reading a page of a list.
 */
export const UP_TO_LIMIT = 'LIMIT :limit + 0'

export type Queries = Readonly<{
  all<Row>(sql: string, ...values: BoundValues): Row[]
  /** Returns the first row, if there is one. */
  get<Row>(sql: string, ...values: BoundValues): Row | undefined
  /** Returns the column `count` of the first row. */
  count(sql: string, ...values: BoundValues): number
  /** Reads rows only as far as the caller does. */
  iterate<Row>(sql: string, ...values: BoundValues): Iterable<Row>
  /** Returns how many rows have changed. */
  run(sql: string, ...values: BoundValues): number
}>

export const createQueries = (prepare: (sql: string) => StatementSync): Queries => ({
  all: <Row>(sql: string, ...values: BoundValues) => prepare(sql).all(...asArguments(values)) as Row[],
  get: <Row>(sql: string, ...values: BoundValues) =>
    prepare(sql).get(...asArguments(values)) as Row | undefined,
  count: (sql, ...values) => Number(prepare(sql).get(...asArguments(values))?.count),
  iterate: <Row>(sql: string, ...values: BoundValues) =>
    prepare(sql).iterate(...asArguments(values)) as Iterable<Row>,
  run: (sql, ...values) => Number(prepare(sql).run(...asArguments(values)).changes),
})

/** Runs SQL without keeping the statements: for SQL that runs once, such as a migration. */
export const queriesOn = (connection: DatabaseSync): Queries => createQueries(sql => connection.prepare(sql))

/** Inserts a row, or updates these columns in the one that has its key already. */
export const upsertRow = ({ run }: Pick<Queries, 'run'>, table: string, values: NamedValues): void => {
  const columns = Object.keys(values)
  run(
    `INSERT INTO ${table} (${columns.join(', ')}) VALUES (${columns.map(column => `:${column}`).join(', ')})
    ON CONFLICT DO UPDATE SET ${columns.map(column => `${column} = excluded.${column}`).join(', ')}`,
    values,
  )
}

/** A statement accepts both forms, but as two overloads, which a union does not fit. */
const asArguments = (values: BoundValues) => values as readonly SQLInputValue[]
