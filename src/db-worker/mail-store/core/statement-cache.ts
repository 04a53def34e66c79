import type { DatabaseSync, StatementSync } from 'node:sqlite'

/** At most twice as many are open. */
const STATEMENTS_PER_GENERATION = 125

/** The types do not know yet that a statement can be closed. */
const closeStatement = (statement: StatementSync & Partial<Disposable>): void => statement[Symbol.dispose]?.()

/**
 * Prepares each text once. Those that have been unused for longest are closed when there are too many. Every operation
 * looks up dozens of statements, so a look-up notes nothing: a full generation becomes the earlier one, and whatever is
 * used again returns from there.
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

  /** Forgetting alone would keep their memory: the engine sees no need to collect so small objects. */
  #beginGeneration(): void {
    for (const unused of this.#earlier.values()) closeStatement(unused)
    this.#earlier = this.#recent
    this.#recent = new Map()
  }
}
