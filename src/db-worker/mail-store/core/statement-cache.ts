import type { DatabaseSync, StatementSync } from 'node:sqlite'

const MAXIMUM_STATEMENTS = 250

/** The types do not know yet that a statement can be closed. */
const closeStatement = (statement: StatementSync & Partial<Disposable>): void => statement[Symbol.dispose]?.()

/** Prepares each text once. The one that has been unused for longest is closed when the cache is full. */
export class StatementCache {
  readonly #connection: DatabaseSync
  /** In the order of their last use. */
  readonly #statements = new Map<string, StatementSync>()

  constructor(connection: DatabaseSync) {
    this.#connection = connection
  }

  statement(sql: string): StatementSync {
    const statement = this.#statements.get(sql) ?? this.#connection.prepare(sql)
    this.#statements.delete(sql)
    this.#statements.set(sql, statement)
    if (this.#statements.size > MAXIMUM_STATEMENTS) this.#closeOldest()
    return statement
  }

  /** Forgetting alone would keep its memory: the engine sees no need to collect so small an object. */
  #closeOldest(): void {
    for (const [sql, statement] of this.#statements) {
      this.#statements.delete(sql)
      closeStatement(statement)
      return
    }
  }
}
