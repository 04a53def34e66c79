// What the operations of the agent's home page share. Work keeps the `HomeUser` for whom it began. Once that user's
// `over` is aborted, it sends and writes nothing, and informs no window.

import type { EventEmitter } from 'node:events'
import type { Clock } from '#main/foundation/clock.ts'
import type { SqliteStorageProxy } from '#main/mail/database/store-proxies.ts'
import type { SendToAllWindows } from '#shared/bridge/tables.ts'
import type { CalendarActionServices } from '../calendar-actions.ts'
import type { NativeAgentTodosCache } from '../todos/todo-cache.ts'
import type { TodosToReopen } from '../todos/todos-to-reopen.ts'
import type { HomeRequests } from './home-requests.ts'

export type HomeUser = Readonly<{
  id: string
  /** Aborted when the user signs out, or somebody else signs in. */
  over: AbortSignal
}>

export type HomeEvents = {
  /** Emitted with undefined when the user has signed out. */
  userChanged: [HomeUser | undefined]
}

export type AgentRecentsStore = Pick<
  SqliteStorageProxy,
  | 'getAgentRecents'
  | 'upsertAgentRecents'
  | 'renameAgentRecent'
  | 'deleteAgentRecents'
  | 'stampAgentRecentEnded'
  | 'stampAgentRecentViewed'
>

export type HomeCollaborators = Readonly<{
  calendarActions?: CalendarActionServices
  sendToAllWindows: SendToAllWindows
  /** Undefined while the user's database is not open. */
  agentRecentsStore: (userId: string) => AgentRecentsStore | undefined
}>

export type HomeContext = HomeCollaborators &
  Readonly<{
    clock: Clock
    requests: HomeRequests
    events: EventEmitter<HomeEvents>
    /** The signed-in user. */
    user: () => HomeUser | undefined
    /** Throws when nobody is signed in. */
    requireUser: () => HomeUser
    /** The cached to-dos of the signed-in user. */
    todosCache: NativeAgentTodosCache
    todosToReopen: TodosToReopen
    /** Runs work that reads the cached to-dos and writes them back. Only one such task runs at a time. */
    inCacheTurn: <Result>(work: () => Promise<Result>) => Promise<Result>
  }>
