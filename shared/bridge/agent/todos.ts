import type { AgentHomeIdentity, CalendarEventResolution } from '#shared/types/agent-home.ts'
import type {
  ColdStartSnapshot,
  TodoFeedSnapshot,
  TodoMailFailure,
  TodoStatusChange,
} from '#shared/types/agent-todo.ts'
import { operation } from '../table.ts'

/** To-dos that the assistant suggests. */
export const todoOperations = {
  /** Reads from the device, without a request. */
  homeTodosCached: operation<[], TodoFeedSnapshot>(),
  /** Keeps the to-dos up to date until `homeTodosClose`. */
  homeTodosOpen: operation<[opening: Readonly<{ openGeneration: number }>], true>(),
  homeTodosClose: operation<[], true>(),
  homeRefreshTodos: operation<[], true>(),
  /** Reads the to-dos again after the user has changed their categories. */
  homeRefreshTaxonomy: operation<[], true>(),
  homeIdentity: operation<[], AgentHomeIdentity>(),
  /** Finds the event that an invitation mail is about. */
  homeResolveCalendarEvent: operation<
    [invitation: Readonly<{ accountEmail: string; messageId: string; threadId?: string }>],
    CalendarEventResolution
  >(),
  /** Returns the progress of a new user's first to-dos. */
  homeColdStart: operation<[], ColdStartSnapshot>(),
  homeColdStartRetry: operation<[], ColdStartSnapshot>(),
} as const

/** Completing a to-do also marks its message read. When only that fails, the to-do stays completed. */
export const todoChangeOperations = {
  homeTodoUpdate: operation<[change: TodoStatusChange], Readonly<{ failed: readonly TodoMailFailure[] }>>(),
  homeTodosUpdate: operation<
    [changes: Readonly<{ items: readonly TodoStatusChange[] }>],
    Readonly<{
      failed: readonly Readonly<{ todoId: string; reason: string }>[]
      mailFailed: readonly TodoMailFailure[]
    }>
  >(),
} as const
