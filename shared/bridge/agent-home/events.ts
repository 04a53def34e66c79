import type { TodoRefresh } from '#shared/types/agent-todo.ts'
import { event } from '../table.ts'

export const agentHomeEvents = {
  /** The cached to-dos have changed. With a payload, only how fresh they are. */
  onTodosUpdated: event<TodoRefresh | undefined>(),
  onTodosAuthFailed: event(),
  /** The list of past conversations on the device has changed. */
  onRecentsUpdated: event(),
} as const
