// Loads the first to-dos after the server has learned from a new user's mail. The old list stays hidden until they have
// arrived.

import { watch } from 'vue'
import { callMain } from '#renderer/core/bridge.ts'
import type { FeedContext } from './context.ts'

const LONGEST_RELOAD_MS = 10_000
const SUCCESS_MS = 3000

export const firstTodos = ({ state, shell }: FeedContext) => {
  let successTimer: ReturnType<typeof setTimeout> | undefined
  let stopWaiting: (() => void) | undefined

  const hideSuccess = (): void => {
    clearTimeout(successTimer)
    state.showColdStartSuccess = false
  }
  const stop = (): void => {
    stopWaiting?.()
    hideSuccess()
  }

  const fetch = (): void => {
    stopWaiting?.()
    state.coldStartTodosReloadPending = true
    const settle = (): void => {
      stopWaiting?.()
      state.coldStartTodosReloadPending = false
    }
    const stopWatching = watch(() => [shell.todos, shell.todosSource], settle, { flush: 'sync' })
    const timer = setTimeout(settle, LONGEST_RELOAD_MS)
    stopWaiting = () => {
      stopWatching()
      clearTimeout(timer)
    }
    void callMain(main => main.nativeAgent?.homeRefreshTodos())
  }

  return {
    stop,
    fetch,
    showSuccess(): void {
      hideSuccess()
      state.showColdStartSuccess = true
      successTimer = setTimeout(hideSuccess, SUCCESS_MS)
    },
    /** Called when the home is visible again. Repeats a request that was interrupted. */
    resume(): void {
      if (state.coldStartTodosReloadPending) fetch()
    },
  }
}
