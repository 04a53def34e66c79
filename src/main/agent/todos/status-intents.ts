import type { Clock } from '#main/foundation/clock.ts'
import type { AgentTodo } from '#shared/types/agent-todo.ts'

/** A status that the user has given to a to-do, and that the server may not show yet. */
export type StatusIntent = {
  readonly status: string
  readonly recordedAtMs: number
  /** The last request for to-dos that had begun by then. */
  readonly afterRequest: number
  /** It has changed an answer. */
  isApplied: boolean
}

const LIFETIME_MS = 10 * 60_000

/** The server leaves such to-dos out in time. */
const FINAL_STATUSES: ReadonlySet<string> = new Set(['completed', 'dismissed'])

/** Keeps what the user has done to to-dos visible while the server still tells their old state. */
export class StatusIntents {
  readonly #byTodo = new Map<string, StatusIntent>()
  readonly #clock: Pick<Clock, 'now'>

  constructor(clock: Pick<Clock, 'now'>) {
    this.#clock = clock
  }

  record(todoId: string, status: string, afterRequest: number): StatusIntent {
    const intent = { status, recordedAtMs: this.#clock.now(), afterRequest, isApplied: false }
    this.#byTodo.set(todoId, intent)
    return intent
  }

  /** False when the user has changed the to-do again, or the server has shown this status. */
  withdraw(todoId: string, intent: StatusIntent): boolean {
    return this.#byTodo.get(todoId) === intent && this.#byTodo.delete(todoId)
  }

  /** Gives the to-dos of an answer their statuses, and forgets what the server has caught up with. */
  applyTo(
    todos: readonly AgentTodo[],
    request: number,
  ): Readonly<{ todos: readonly AgentTodo[]; patched: number }> {
    this.#forgetEnded(new Set(todos.map(({ id }) => id)), request)
    let patched = 0
    const applied = todos.map(todo => {
      const intent = this.#byTodo.get(todo.id)
      if (!intent) return todo
      if (todo.status === intent.status) {
        this.#byTodo.delete(todo.id)
        return todo
      }
      intent.isApplied = true
      patched += 1
      return { ...todo, status: intent.status }
    })
    return { todos: applied, patched }
  }

  #forgetEnded(listed: ReadonlySet<string>, request: number): void {
    const oldestMs = this.#clock.now() - LIFETIME_MS
    for (const [todoId, { status, recordedAtMs, afterRequest }] of this.#byTodo) {
      const hasLeft = !listed.has(todoId) && FINAL_STATUSES.has(status) && afterRequest < request
      if (recordedAtMs < oldestMs || hasLeft) this.#byTodo.delete(todoId)
    }
  }
}
