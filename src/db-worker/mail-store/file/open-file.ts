import type { DatabaseSync, StatementSync } from 'node:sqlite'
import { registerLetterFunctions } from '../core/address-matching.ts'
import { StatementCache } from '../core/statement-cache.ts'

/** An open database with everything that ends with it: statements, memory and timers. */
export class OpenFile {
  readonly connection: DatabaseSync
  readonly path: string
  readonly #statements: StatementCache
  readonly #memories = new Map<() => object, object>()
  readonly #timers = new Set<NodeJS.Timeout>()

  constructor(connection: DatabaseSync, path: string) {
    this.connection = connection
    this.path = path
    this.#statements = new StatementCache(connection)
    registerLetterFunctions(connection)
  }

  statement(sql: string): StatementSync {
    return this.#statements.statement(sql)
  }

  /** Returns the state that `create` has made for this file. It ends when the file is closed. */
  memory<Memory extends object>(create: () => Memory): Memory {
    const known = this.#memories.get(create)
    if (known) return known as Memory
    const created = create()
    this.#memories.set(create, created)
    return created
  }

  /** Runs the work after the delay, unless the file is closed before. */
  later(delayMs: number, work: () => void): void {
    const timer = setTimeout(() => {
      this.#timers.delete(timer)
      work()
    }, delayMs)
    this.#timers.add(timer.unref())
  }

  close(): void {
    for (const timer of this.#timers) clearTimeout(timer)
    this.connection.close()
  }
}
