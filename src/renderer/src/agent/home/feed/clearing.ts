// Removes a to-do whose mail was dealt with. First its row disappears, then the to-do counts as completed.

import { effectScope } from 'vue'
import { useNetworkStatus, whenServersAnswerAgain } from '#renderer/composables/network-status.ts'
import { callMain } from '#renderer/core/bridge.ts'
import { useAccountsStore } from '#renderer/mail/store/accounts.ts'
import { readStoredChoice, storeChoice } from '#renderer/mail/store/email/accounts/stored-choices.ts'
import { textOf } from '#shared/outside-values.ts'
import { wireList } from '#shared/read-fields.ts'
import type { CleanupItem } from '#shared/types/agent-home.ts'
import type { AgentTodo } from '#shared/types/agent-todo.ts'
import type { IpcError } from '#shared/types/ipc-result.ts'
import type { FeedContext } from './context.ts'
import { isTodoDone, todoMessageId } from './todo-facts.ts'

/** The duration of the animation that removes a row. */
export const ROW_EXIT_MS = 290

export const pause = (durationMs: number): Promise<void> =>
  new Promise(resolve => {
    setTimeout(resolve, durationMs)
  })

const UNANSWERED_CODES: readonly unknown[] = ['EOFFLINE', 'ENETWORK', 'ETIMEDOUT']
/** Sent by a busy server, or by a gateway during an outage. */
const UNANSWERED_STATUSES: readonly unknown[] = [429, 502, 503, 504]

/** Whether the server has not processed the request, so that it can be repeated. */
const isUnanswered = ({ code, status }: IpcError): boolean =>
  UNANSWERED_CODES.includes(code) || UNANSWERED_STATUSES.includes(status)

/** A single request can get lost although the network works. No event then tells when to try again. */
export const LOST_REQUEST_PAUSE_MS = 30_000

/** Runs a function once, when the servers can be reached again. */
const whenConnectedAgain = (run: () => void): void => {
  const { state } = useNetworkStatus()
  const waiting = effectScope(true)
  const runOnce = (): void => {
    waiting.stop()
    clearTimeout(timer)
    run()
  }
  const timer = setTimeout(() => state.value === 'online' && runOnce(), LOST_REQUEST_PAUSE_MS)
  waiting.run(() => whenServersAnswerAgain(runOnce))
}

/** Identifies the message of a to-do for the main process. Undefined if there is none. */
export const cleanupItemOf = (todo: AgentTodo): CleanupItem | undefined => {
  const { accountEmail, threadId } = todo.meta
  const messageId = todoMessageId(todo)
  if (!accountEmail || !messageId) return undefined
  return { accountEmail, messageId, ...(threadId && { threadId }), todoId: todo.id }
}

export const createClearing = ({ state, shell }: Pick<FeedContext, 'state' | 'shell'>) => {
  const roster = useAccountsStore()

  const count = (todoId: string, change: 1 | -1): void => {
    const holders = (state.clearingCounts.get(todoId) ?? 0) + change
    const others = [...state.clearingCounts].filter(([id]) => id !== todoId)
    state.clearingCounts = new Map(holders > 0 ? [...others, [todoId, holders]] : others)
  }

  /** Finds the current version of a to-do. Undefined if it is gone or done. */
  const findOpen = (todoId: string): AgentTodo | undefined =>
    shell.todos.find(todo => todo.id === todoId && !isTodoDone(todo))

  const showCompleted = (todoId: string): boolean => {
    const open = findOpen(todoId)
    if (!open) return false
    const completed = { ...open, status: 'completed', updatedAt: new Date().toISOString() }
    shell.setTodos(shell.todos.map(todo => (todo === open ? completed : todo)))
    return true
  }

  /** Stores the ids on the device, because the window can close while there is no network. */
  const keepUnsavedCompleted = (todoIds: readonly string[]): void => {
    shell.unsavedCompletedIds = new Set(todoIds)
    storeChoice('completedTodos', roster.userId, [...shell.unsavedCompletedIds])
  }

  const forgetUnsavedCompleted = (todoId: string): void => {
    if (shell.unsavedCompletedIds.has(todoId))
      keepUnsavedCompleted([...shell.unsavedCompletedIds].filter(id => id !== todoId))
  }

  /** Completes a to-do whose mail was dealt with at the given time. Without a network, the request is repeated later. */
  const saveCompleted = async (todoId: string, mailChangedAtMs: number, isLate = false): Promise<void> => {
    const isSameUser = shell.fence()
    const answer = await callMain(main =>
      main.nativeAgent?.homeTodoUpdate({ todoId, status: 'completed', isLate, mailChangedAtMs }),
    )
    if (!isSameUser()) return
    if (answer.success || !isUnanswered(answer.error)) {
      forgetUnsavedCompleted(todoId)
      // The to-do has shown as completed until now, so the list has to be reloaded.
      if (!answer.success) void shell.loadCachedTodos()
      return
    }
    const isWanted = () => isSameUser() && shell.unsavedCompletedIds.has(todoId)
    if (!isLate) keepUnsavedCompleted([...shell.unsavedCompletedIds, todoId])
    if (isWanted())
      whenConnectedAgain(() => void (isWanted() && saveCompleted(todoId, mailChangedAtMs, true)))
  }

  return {
    /** Hides the row and blocks its actions. Every call needs a matching `release`. */
    hold: (todoId: string) => count(todoId, 1),
    release: (todoId: string) => count(todoId, -1),
    findOpen,
    showCompleted,
    saveCompleted,
    /** Repeats the requests that an earlier window could not complete. */
    saveRemainingCompleted(): void {
      const stored = wireList(readStoredChoice('completedTodos', roster.userId)).map(textOf)
      const todoIds = stored.filter(id => !shell.unsavedCompletedIds.has(id))
      keepUnsavedCompleted([...shell.unsavedCompletedIds, ...todoIds])
      for (const todoId of todoIds) {
        showCompleted(todoId)
        void saveCompleted(todoId, 0, true)
      }
    },
    /** Called when the user has given the to-do another status. */
    forgetUnsavedCompleted,
  }
}
