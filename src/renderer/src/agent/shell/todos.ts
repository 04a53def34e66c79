// The to-dos that the assistant suggests, as stored on this device. The main process updates them from the server while a
// home is open.

import { callMain } from '#renderer/core/bridge.ts'
import type { AgentTodo, TodoFeedSnapshot, TodoRefresh } from '#shared/types/agent-todo.ts'
import type { ShellContext } from './context.ts'

export const todos = ({ user, state, internal, generations }: ShellContext) => {
  let isListening = false
  user.onSignOut(() => {
    isListening = false
  })

  const becomeUnavailable = (): void => {
    state.todosRefreshState = 'unavailable'
    if (state.todosSource === 'loading') state.todosSource = 'unavailable'
  }

  const show = (snapshot: TodoFeedSnapshot): void => {
    const isEmpty = snapshot.todos.length === 0 && !snapshot.snapshotVersion
    if (isEmpty && state.todosSource === 'unavailable') return
    // The server does not know yet that these to-dos are completed.
    state.todos = snapshot.todos.map(todo =>
      state.unsavedCompletedIds.has(todo.id) ? { ...todo, status: 'completed' } : todo,
    )
    state.todosSource = snapshot.source
    state.todosSnapshotVersion = snapshot.snapshotVersion
    state.todosTaxonomy = snapshot.taxonomy
  }

  const loadCachedTodos = async (): Promise<void> => {
    const read = ++generations.todosReadGeneration
    const refresh = generations.todosRefreshGeneration
    const answer = await callMain(main => main.nativeAgent?.homeTodosCached())
    if (read !== generations.todosReadGeneration) return
    // A state that was received in the meantime is newer than this answer.
    const isStateNews = refresh === generations.todosRefreshGeneration
    if (!answer.success) {
      if (isStateNews) becomeUnavailable()
      return
    }
    if (isStateNews && answer.data.openGeneration === generations.todosOpenGeneration)
      state.todosRefreshState = answer.data.refreshState
    show(answer.data)
  }

  const applyRefresh = ({ openGeneration, state: refreshState }: TodoRefresh): void => {
    if (openGeneration !== generations.todosOpenGeneration) return
    generations.todosRefreshGeneration++
    state.todosRefreshState = refreshState
  }

  const listen = (): void => {
    if (isListening) return
    isListening = true
    user.listen(main =>
      main.nativeAgent?.onTodosUpdated(refresh => {
        if (refresh) applyRefresh(refresh)
        else void loadCachedTodos()
      }),
    )
    user.listen(main =>
      main.nativeAgent?.onTodosAuthFailed(() => {
        generations.todosReadGeneration++
        becomeUnavailable()
      }),
    )
  }

  return {
    /** Called when the home becomes visible. */
    openTodos(): void {
      if (!internal.todosOpen) {
        internal.todosOpen = true
        generations.todosOpenGeneration++
        generations.todosRefreshGeneration++
        state.todosRefreshState = 'loading'
      }
      listen()
      const openGeneration = generations.todosOpenGeneration
      void callMain(main => main.nativeAgent?.homeTodosOpen({ openGeneration }))
      if (state.todos.length === 0) void loadCachedTodos()
    },
    closeTodos(): void {
      internal.todosOpen = false
      void callMain(main => main.nativeAgent?.homeTodosClose())
    },
    loadCachedTodos,
    /** Shows a change of the user before the server has it. */
    setTodos(changed: readonly AgentTodo[]): void {
      state.todos = changed
    },
  }
}
