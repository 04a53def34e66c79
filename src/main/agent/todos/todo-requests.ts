import type { TodoSnapshot, TodoTaxonomy } from '#shared/types/agent-todo.ts'
import type { HomeRequests } from '../home/home-requests.ts'
import { normalizeTodos } from './todo-records.ts'

const TODOS = '/api/velmora-agent/suggested-todos'

/** Sent with both requests, so that the server can compare a wait with the list that its cursor names. */
const ARRIVAL_WINDOW = { arrival_days: 14 }

const HOLD_MS = 25_000
/** Longer than the server holds a request that brings no news. */
const WAIT_TIMEOUT_MS = 35_000

type Given = Readonly<{ taxonomy: TodoTaxonomy | null; signal?: AbortSignal }>

/** Returns the current to-dos. */
export const getTodos = async (
  requests: HomeRequests,
  { taxonomy, signal, allArrivals }: Given & Readonly<{ allArrivals?: boolean }>,
): Promise<TodoSnapshot> => {
  const query = allArrivals ? {} : ARRIVAL_WINDOW
  const { body, size } = await requests.getWithSize(TODOS, query, { signal })
  return normalizeTodos(body, { isWait: false, taxonomy, bodySize: size })
}

/** Returns when the server has another version than that of the cursor, or after a while without news. */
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
