import type { Clock } from '#main/foundation/clock.ts'
import type { AgentTodo } from '#shared/types/agent-todo.ts'

/** A status that the user has given a to-do, and that the server may not show yet. */
export type StatusIntent = {
  readonly status: string
  readonly recordedAtMs: number
  /** The number of the last request for to-dos that had begun by then. */
  readonly afterRequest: number
  /** True when it replaces another status that the server had not shown yet. */
  readonly isSecondThought: boolean
  /** True when the cached to-dos contain it. */
  isApplied: boolean
}

const LIFETIME_MS = 10 * 60_000

/** After a while the server leaves out to-dos with such a status. */
const FINAL_STATUSES: ReadonlySet<string> = new Set(['completed', 'dismissed'])

/** Keeps the user's changes to to-dos visible while the server still sends their old state. */
export class StatusIntents {
  readonly #byTodo = new Map<string, StatusIntent>()
  readonly #clock: Pick<Clock, 'now'>

  constructor(clock: Pick<Clock, 'now'>) {
    this.#clock = clock
  }

  record(todoId: string, status: string, afterRequest: number): StatusIntent {
    const earlier = this.#byTodo.get(todoId)
    const isSecondThought = earlier !== undefined && (earlier.isSecondThought || earlier.status !== status)
    const intent = {
      status,
      recordedAtMs: this.#clock.now(),
      afterRequest,
      isSecondThought,
      isApplied: false,
    }
    this.#byTodo.set(todoId, intent)
    return intent
  }

  /** Returns false when the user has changed the to-do again, or the server has shown this status. */
  withdraw(todoId: string, intent: StatusIntent): boolean {
    return this.#byTodo.get(todoId) === intent && this.#byTodo.delete(todoId)
  }

  /** Forgets changes that the server's answer to a request already contains. */
  settle(todos: readonly AgentTodo[], request: number): void {
    const statuses = new Map(todos.map(({ id, status }) => [id, status]))
    const oldestMs = this.#clock.now() - LIFETIME_MS
    for (const [todoId, intent] of this.#byTodo) {
      const { status, recordedAtMs, afterRequest, isSecondThought } = intent
      const isLaterAnswer = afterRequest < request
      const hasLeft = !statuses.has(todoId) && FINAL_STATUSES.has(status) && isLaterAnswer
      // If there were two changes, an answer from before the first one can show this status too, and the next may still
      // show the first.
      const isShown = statuses.get(todoId) === status && (isLaterAnswer || !isSecondThought)
      if (recordedAtMs < oldestMs || hasLeft || isShown) this.#byTodo.delete(todoId)
    }
  }

  applyTo(todos: readonly AgentTodo[]): Readonly<{ todos: readonly AgentTodo[]; patched: number }> {
    let patched = 0
    const applied = todos.map(todo => {
      const intent = this.#byTodo.get(todo.id)
      if (!intent || todo.status === intent.status) return todo
      intent.isApplied = true
      patched += 1
      return { ...todo, status: intent.status }
    })
    return { todos: applied, patched }
  }
}
