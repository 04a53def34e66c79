// What the operations on the suggested to-dos share.

import type { Clock } from '#main/foundation/clock.ts'
import { taggedLog } from '#main/foundation/tagged-log.ts'
import type { TodoTaxonomy } from '#shared/types/agent-todo.ts'
import type { HomeContext, HomeUser } from '../home/home-context.ts'
import { StatusIntents } from './status-intents.ts'
import type { CachedTodos, NativeAgentTodosCache } from './todo-cache.ts'

/** What is known about the to-dos of one signed-in user, apart from the cached ones. */
export type TodoUser = {
  /** Aborted when the user has signed out. */
  readonly over: AbortSignal
  readonly statusIntents: StatusIntents
  /** The last status that the server has accepted for each to-do since the sign-in. */
  readonly savedStatuses: Map<string, string>
  /**
   * The times of changes that a mail server has refused, by their to-dos: the mail should have been archived or moved.
   */
  readonly refusedChanges: Map<string, number>
  taxonomy: TodoTaxonomy | null
  /** This and the next field number the requests for categories, so that an older answer never replaces a newer one. */
  categoryRequests: number
  categoriesFrom: number
  /** The number of requests for to-dos. */
  todoRequests: number
}

/** Returns what to store, if anything. */
type TodoChange = (cached: CachedTodos) => CachedTodos | undefined

export type TodoContext = Pick<HomeContext, 'clock' | 'requests' | 'sendToAllWindows' | 'todosToReopen'> &
  Readonly<{
    /** The signed-in user. */
    user: () => TodoUser | undefined
    /** Written only by `changeTodos`. */
    cache: Pick<NativeAgentTodosCache, 'read'>
    /** Returns the cached to-dos with the user's changes since they were written. */
    readTodos: () => Promise<CachedTodos>
    /**
     * Reads, changes and writes the cached to-dos in one step, including the user's own changes, and then informs the
     * windows. Changes nothing for a user who has signed out. Returns whether something was written.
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
    // Waits for a running write, which removes changes that the server already shows.
    readTodos: () =>
      inCacheTurn(async () => {
        const cached = await cache.read()
        const todos = current?.statusIntents.applyTo(cached.todos).todos ?? cached.todos
        return { ...cached, todos }
      }),
    changeTodos: (user, change) =>
      inCacheTurn(async () => {
        const cached = await cache.read()
        // The cache belongs to the user who is signed in now.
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
