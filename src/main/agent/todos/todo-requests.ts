import type { TodoSnapshot, TodoTaxonomy } from '#shared/types/agent-todo.ts'
import type { HomeRequests } from '../home/home-requests.ts'
import { normalizeTodos } from './todo-records.ts'

const TODOS = '/api/velmora-agent/suggested-todos'

/** Both requests send it, so that the server can answer a wait from the list that its cursor names. */
const ARRIVAL_WINDOW = { arrival_days: 14 }

const HOLD_MS = 25_000
/** Longer than the server holds a wait: one that brings no news ends with an answer. */
const WAIT_TIMEOUT_MS = 35_000

type Given = Readonly<{ taxonomy: TodoTaxonomy | null; signal?: AbortSignal }>

/** Those that the server suggests now. */
export const getTodos = async (
  requests: HomeRequests,
  { taxonomy, signal, allArrivals }: Given & Readonly<{ allArrivals?: boolean }>,
): Promise<TodoSnapshot> => {
  const query = allArrivals ? {} : ARRIVAL_WINDOW
  const { body, size } = await requests.getWithSize(TODOS, query, { signal })
  return normalizeTodos(body, { isWait: false, taxonomy, bodySize: size })
}

/** Answered as soon as the server has another version than that of the cursor, or after a while without one. */
export const waitTodos = async (
  requests: HomeRequests,
  cursor: string,
  { taxonomy, signal }: Given,
): Promise<TodoSnapshot> => {
  const query = { cursor, timeout_ms: HOLD_MS, ...ARRIVAL_WINDOW }
  const options = { timeout: WAIT_TIMEOUT_MS, signal }
  const { body, size } = await requests.getWithSize(`${TODOS}/wait`, query, options)
  return normalizeTodos(body, { isWait: true, taxonomy, bodySize: size })
}
