import { UserCache } from '#main/foundation/user-cache.ts'
import { filledText, finiteNumber } from '#shared/read-fields.ts'
import type { AgentTodo, TodoSnapshot, TodoTaxonomy } from '#shared/types/agent-todo.ts'

export type CachedTodos = Readonly<{
  todos: readonly AgentTodo[]
  source: string
  snapshotVersion: string
  todoCount: number
  taxonomy: TodoTaxonomy | null
  /** When the server has sent the to-dos, in milliseconds since the epoch. Null if nothing is cached. */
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

/** Stores the last known to-dos, so that the agent's home page can be shown before the server answers. */
export class NativeAgentTodosCache extends UserCache {
  constructor(userDataPath: string) {
    super({ userDataPath, folder: CACHE_DIR, schema: CACHE_SCHEMA, tag: '[AgentTodosCache]' })
  }

  async read(): Promise<CachedTodos> {
    const stored = await this.readContent()
    const { todos, taxonomy, fetchedAt } = stored
    if (!Array.isArray(todos) || typeof fetchedAt !== 'number') return NOTHING_CACHED
    return {
      // Only `write` creates such a file.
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
    await this.writeContent({ fetchedAt, source, snapshotVersion, todoCount, taxonomy, todos })
  }
}
