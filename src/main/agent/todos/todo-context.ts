// What the operations on the suggested to-dos share.

import type { Clock } from '#main/foundation/clock.ts'
import { taggedLog } from '#main/foundation/tagged-log.ts'
import type { TodoTaxonomy } from '#shared/types/agent-todo.ts'
import type { HomeContext, HomeUser } from '../home/home-context.ts'
import { StatusIntents } from './status-intents.ts'
import type { CachedTodos, NativeAgentTodosCache } from './todo-cache.ts'

/** What is known of the to-dos of one signed-in user, beside the cached ones. */
export type TodoUser = {
  /** Aborted when the user has signed out. */
  readonly over: AbortSignal
  readonly statusIntents: StatusIntents
  /** The status that the server has last taken for a to-do since the sign-in. */
  readonly savedStatuses: Map<string, string>
  /** When the mail of a to-do was to be archived or moved, and its server has refused that. */
  readonly refusedChanges: Map<string, number>
  taxonomy: TodoTaxonomy | null
  /** Both count the requests for categories, so that an older answer never replaces a newer one. */
  categoryRequests: number
  categoriesFrom: number
  /** Counts the requests for to-dos. */
  todoRequests: number
}

/** Answers what is to be stored, if anything. */
type TodoChange = (cached: CachedTodos) => CachedTodos | undefined

export type TodoContext = Pick<HomeContext, 'clock' | 'requests' | 'sendToAllWindows' | 'todosToReopen'> &
  Readonly<{
    /** Whoever is signed in. */
    user: () => TodoUser | undefined
    /** Nothing but `changeTodos` writes it. */
    cache: Pick<NativeAgentTodosCache, 'read'>
    /** The cached to-dos, with what the user has done to them since they were written. */
    readTodos: () => Promise<CachedTodos>
    /**
     * Reads, changes and writes the cached to-dos before anybody else does, with what the user has done to them, then
     * tells the windows. Changes nothing for a user who has signed out. Answers whether something was written.
     */
    changeTodos: (user: TodoUser, change: TodoChange) => Promise<boolean>
  }>

export const todoLog = taggedLog('[AgentHome]')

export const createTodoContext = (home: HomeContext) => {
  const { clock, requests, sendToAllWindows, todosToReopen, todosCache: cache, inCacheTurn } = home
  let current: TodoUser | undefined

  const context: TodoContext = {
    clock,
    requests,
    sendToAllWindows,
    todosToReopen,
    user: () => current,
    cache,
    // In its turn: what is being written forgets what the server has caught up with.
    readTodos: () =>
      inCacheTurn(async () => {
        const cached = await cache.read()
        const todos = current?.statusIntents.applyTo(cached.todos).todos ?? cached.todos
        return { ...cached, todos }
      }),
    changeTodos: (user, change) =>
      inCacheTurn(async () => {
        const cached = await cache.read()
        // The cache is that of whoever is signed in now.
        const changed = user.over.aborted ? undefined : change(cached)
        if (!changed) return false
        const { todos, patched } = user.statusIntents.applyTo(changed.todos)
        await cache.write({ ...changed, todos }, changed.fetchedAt ?? clock.now())
        if (patched > 0) todoLog.info('todos snapshot intent_patched', { count: patched })
        if (!user.over.aborted) sendToAllWindows('nativeAgent', 'onTodosUpdated', null)
        return true
      }),
  }

  return {
    context,
    followUser(user: HomeUser | undefined): void {
      current = user && createTodoUser(user, clock)
    },
  }
}

const createTodoUser = ({ over }: HomeUser, clock: Clock): TodoUser => ({
  over,
  statusIntents: new StatusIntents(clock),
  savedStatuses: new Map(),
  refusedChanges: new Map(),
  taxonomy: null,
  categoryRequests: 0,
  categoriesFrom: 0,
  todoRequests: 0,
})
