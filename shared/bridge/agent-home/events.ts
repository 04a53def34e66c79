import type { TodoRefresh } from '#shared/types/agent-todo.ts'
import { event } from '../table.ts'

export const agentHomeEvents = {
  /** Null: the cached to-dos have changed. Otherwise only how fresh they are. */
  onTodosUpdated: event<TodoRefresh | null>(),
  onTodosAuthFailed: event(),
  /** The list of past conversations on the device has changed. */
  onRecentsUpdated: event(),
} as const
