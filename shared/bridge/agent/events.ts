import type { TodoRefresh } from '#shared/types/agent-todo.ts'
import { event } from '../table.ts'

export const agentHomeEvents = {
  /** How fresh the to-dos are. Null means that the cached ones have changed. */
  onTodosUpdated: event<TodoRefresh | null>(),
  onTodosAuthFailed: event(),
  /** The list of past conversations on the device has changed. */
  onRecentsUpdated: event(),
} as const
