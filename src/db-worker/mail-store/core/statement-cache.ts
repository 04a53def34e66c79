import type { DatabaseSync, StatementSync } from 'node:sqlite'

/** The cache keeps at most twice as many statements open. */
const STATEMENTS_PER_GENERATION = 125

/** Closes a statement. The types do not yet know that this is possible. */
const closeStatement = (statement: StatementSync & Partial<Disposable>): void => statement[Symbol.dispose]?.()

/**
 * Prepares each SQL text once, and closes the statements that have been unused for longest when there are
 * too many. Every operation looks up dozens of statements, so a look-up records nothing: a full generation
 * becomes the earlier one, and whatever is used again returns from there.
 */
export class StatementCache {
  readonly #connection: DatabaseSync
  #recent = new Map<string, StatementSync>()
  #earlier = new Map<string, StatementSync>()

  constructor(connection: DatabaseSync) {
    this.#connection = connection
  }

  statement(sql: string): StatementSync {
    const recent = this.#recent.get(sql)
    if (recent) return recent
    const statement = this.#earlier.get(sql) ?? this.#connection.prepare(sql)
    this.#earlier.delete(sql)
    this.#recent.set(sql, statement)
    if (this.#recent.size === STATEMENTS_PER_GENERATION) this.#beginGeneration()
    return statement
  }

  /**
   * Closes the statements of the earlier generation. Only dropping them would keep their memory, since the
   * engine sees no need to collect such small objects.
   */
  #beginGeneration(): void {
    for (const unused of this.#earlier.values()) closeStatement(unused)
    this.#earlier = this.#recent
    this.#recent = new Map()
  }
}
