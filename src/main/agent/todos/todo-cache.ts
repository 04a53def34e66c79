import { join } from 'node:path'
import { type UserJsonFile, userJsonFile } from '#main/foundation/user-json-file.ts'
import { filledText, finiteNumber } from '#shared/read-fields.ts'
import type { AgentTodo, TodoSnapshot, TodoTaxonomy } from '#shared/types/agent-todo.ts'

export type CachedTodos = Readonly<{
  todos: readonly AgentTodo[]
  source: string
  snapshotVersion: string
  todoCount: number
  taxonomy: TodoTaxonomy | null
  /** Milliseconds since 1970, when the server sent the to-dos. Null: nothing is cached. */
  fetchedAt: number | null
}>

const CACHE_DIR = 'agent-todos'
const CACHE_SCHEMA = 1
const NOTHING_CACHED: CachedTodos = {
  todos: [],
  source: 'empty',
  snapshotVersion: '',
  todoCount: 0,
  taxonomy: null,
  fetchedAt: null,
}

/**
 * The to-dos as they were last seen, so the home of the agent paints before any answer. The file outlives the sign-out.
 * Nothing here fails: without the file, the to-dos come from the server.
 */
export class NativeAgentTodosCache {
  readonly #folder: string
  #file: UserJsonFile | undefined

  constructor(userDataPath: string) {
    this.#folder = join(userDataPath, CACHE_DIR)
  }

  openForUser(userId: string): void {
    this.#file = userJsonFile({
      folder: this.#folder,
      userId,
      schema: CACHE_SCHEMA,
      tag: '[AgentTodosCache]',
    })
  }

  close(): void {
    this.#file = undefined
  }

  async read(): Promise<CachedTodos> {
    // The file has logged its failure, here and below.
    const stored = (await this.#file?.read().catch(() => undefined)) ?? {}
    const { todos, taxonomy, fetchedAt } = stored
    if (!Array.isArray(todos) || typeof fetchedAt !== 'number') return NOTHING_CACHED
    return {
      // Only `write` makes such a file.
      todos: todos as readonly AgentTodo[],
      source: filledText(stored.source) ?? NOTHING_CACHED.source,
      snapshotVersion: filledText(stored.snapshotVersion) ?? '',
      todoCount: finiteNumber(stored.todoCount) ?? todos.length,
      taxonomy: (taxonomy ?? null) as TodoTaxonomy | null,
      fetchedAt,
    }
  }

  async write(snapshot: Omit<TodoSnapshot, 'changed' | 'bodySize'>, fetchedAt: number): Promise<void> {
    const { source, snapshotVersion, todoCount, taxonomy, todos } = snapshot
    const content = { fetchedAt, source, snapshotVersion, todoCount, taxonomy, todos }
    await this.#file?.write(content).catch(() => undefined)
  }
}
