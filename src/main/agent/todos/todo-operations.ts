/*
 * Binds one shared context, the to-do feed, the category operations and the status changes into a
 * single object of functions. A change of user goes to the context first, then to the feed, and
 * then restarts the reopenings left over from an earlier run.
 */
import type { HomeContext } from '../home/home-context.ts'
import { TodoFeed } from './feed.ts'
import { todoCategoryOperations } from './todo-categories.ts'
import { todoChangeOperations } from './todo-changes.ts'
import { createTodoContext } from './todo-context.ts'

/** Manages the to-dos that the assistant suggests to the signed-in user. */
export const todoOperations = (home: HomeContext) => {
  const { context, followUser } = createTodoContext(home)
  const feed = new TodoFeed(context)
  const { reopenRemainingTodos, ...changes } = todoChangeOperations(context, feed)
  home.events.on('userChanged', user => {
    // Has to come first: reopenRemainingTodos takes the user from the context as soon as it is
    // called.
    followUser(user)
    if (!user) return feed.forgetUser()
    feed.followUser()
    void reopenRemainingTodos()
  })

  return {
    /** Sends no request. */
    getCachedTodos: () => feed.readCached(),
    openTodos: (openGeneration?: number) => feed.open(openGeneration),
    closeTodos: () => feed.close(),
    refreshTodosNow: (reason?: string) => feed.refreshNow(reason),
    setWindowVisible: (isVisible: boolean, reason: string) => feed.gate.setWindowVisible(isVisible, reason),
    setSystemActive: (source: 'suspend' | 'lock', isActive: boolean) =>
      feed.gate.setSystemActive(source, isActive),
    ...todoCategoryOperations(context),
    ...changes,
  }
}
