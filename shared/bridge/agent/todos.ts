import type { AgentHomeIdentity, CalendarEventResolution } from '#shared/types/agent-home.ts'
import type {
  ColdStartSnapshot,
  TodoFeedSnapshot,
  TodoMailFailure,
  TodoStatusChange,
} from '#shared/types/agent-todo.ts'
import { operation } from '../table.ts'

/** What the assistant suggests to do. */
export const todoOperations = {
  /** From the device, without a request. */
  homeTodosCached: operation<[], TodoFeedSnapshot>(),
  /** Keeps them up to date until the home is closed. */
  homeTodosOpen: operation<[opening: Readonly<{ openGeneration: number }>], true>(),
  homeTodosClose: operation<[], true>(),
  homeRefreshTodos: operation<[], true>(),
  /** The user has changed their categories. */
  homeRefreshTaxonomy: operation<[], true>(),
  homeIdentity: operation<[], AgentHomeIdentity>(),
  /** The event that an invitation by mail is about. */
  homeResolveCalendarEvent: operation<
    [invitation: Readonly<{ accountEmail: string; messageId: string; threadId?: string }>],
    CalendarEventResolution
  >(),
  /** How far the first to-dos of a new user are. */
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
