// What the operations of the agent's home share. Work keeps the `HomeUser` for whom it began, and once that one is over
// it sends, writes and tells the windows nothing any more.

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
  /** Nobody when the user has signed out. */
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
  /** Nothing while the user's database is not open. */
  agentRecentsStore: (userId: string) => AgentRecentsStore | undefined
}>

export type HomeContext = HomeCollaborators &
  Readonly<{
    clock: Clock
    requests: HomeRequests
    events: EventEmitter<HomeEvents>
    /** Whoever is signed in. */
    user: () => HomeUser | undefined
    /** Throws when nobody is signed in. */
    requireUser: () => HomeUser
    /** Of whoever is signed in. */
    todosCache: NativeAgentTodosCache
    todosToReopen: TodosToReopen
    /** Whatever reads the cached to-dos and writes them back runs in here, one after the other. */
    inCacheTurn: <Result>(work: () => Promise<Result>) => Promise<Result>
  }>
