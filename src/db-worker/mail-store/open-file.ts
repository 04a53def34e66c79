/*
 * Ties prepared statements, cached objects and timers to one database connection, so that
 * replacing the connection also drops them.
 */
import type { DatabaseSync, StatementSync } from 'node:sqlite'

/** A connection with all that hangs on it and ends with it. */
export class OpenFile {
  readonly connection: DatabaseSync
  readonly path: string
  readonly #statements = new Map<string, StatementSync>()
  readonly #memories = new Map<() => object, object>()
  readonly #timers = new Set<NodeJS.Timeout>()

  constructor(connection: DatabaseSync, path: string) {
    this.connection = connection
    this.path = path
  }

  statement(sql: string): StatementSync {
    const known = this.#statements.get(sql)
    if (known) return known
    const prepared = this.connection.prepare(sql)
    this.#statements.set(sql, prepared)
    return prepared
  }

  /**
   * The function itself is the key: pass the same one each time, since an inline arrow would
   * create a new object per call.
   */
  memory<Memory extends object>(create: () => Memory): Memory {
    const known = this.#memories.get(create)
    if (known) return known as Memory
    const created = create()
    this.#memories.set(create, created)
    return created
  }

  later(delayMs: number, work: () => void): void {
    const timer = setTimeout(() => {
      this.#timers.delete(timer)
      work()
    }, delayMs)
    // Without unref, a waiting timer would keep the process alive.
    this.#timers.add(timer.unref())
  }

  close(): void {
    // Timers go first, so that no delayed work meets a closed connection.
    for (const timer of this.#timers) clearTimeout(timer)
    this.connection.close()
  }
}
