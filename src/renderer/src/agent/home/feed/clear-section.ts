// Clears all to-dos of a section with one request. Their rows then disappear one after the other.

import { callMain } from '#renderer/core/bridge.ts'
import type { AgentTodo } from '#shared/types/agent-todo.ts'
import { cleanupItemOf, createClearing, pause, ROW_EXIT_MS } from './clearing.ts'
import type { FeedContext } from './context.ts'
import type { FeedSection } from './state.ts'
import { isTodoDone } from './todo-facts.ts'

/**
 * With three rows, the exits start at about 0, 130 and 260 ms, and `removeRows` ends after about
 * 550 ms.
 */
const BETWEEN_ROWS_MS = 130

export const clearSection = ({ state, shell }: FeedContext) => {
  const clearing = createClearing({ state, shell })

  /** Returns the to-dos that the server has completed. */
  const completeAll = async (todos: readonly AgentTodo[]): Promise<readonly AgentTodo[]> => {
    const items = todos.map(({ id }) => ({ todoId: id, status: 'completed' as const }))
    const answer = await callMain(main => main.nativeAgent?.homeTodosUpdate({ items }))
    // If the whole request fails, no row leaves the list.
    if (!answer.success) return []
    const failed = new Set(answer.data.failed.map(({ todoId }) => todoId))
    return todos.filter(({ id }) => !failed.has(id))
  }

  /** Returns the to-dos whose mail was archived. Includes those without a message, which have nothing to archive. */
  const archiveAll = async (todos: readonly AgentTodo[]): Promise<readonly AgentTodo[]> => {
    const items = todos.flatMap(todo => cleanupItemOf(todo) ?? [])
    if (items.length === 0) return todos
    const answer = await callMain(main => main.nativeAgent?.homeCleanupBatch({ action: 'archive', items }))
    // Without an answer, all items count as failed, so only to-dos without a message are cleared.
    const failed = new Set((answer.success ? answer.data.failed : items).map(({ messageId }) => messageId))
    return todos.filter(todo => !failed.has(cleanupItemOf(todo)?.messageId ?? ''))
  }

  // Only hides the rows. The caller has to release each of them.
  const removeRows = async (todos: readonly AgentTodo[]): Promise<void> => {
    for (const [index, { id }] of todos.entries()) {
      if (index > 0) await pause(BETWEEN_ROWS_MS)
      clearing.hold(id)
    }
    if (todos.length > 0) await pause(ROW_EXIT_MS)
  }

  return {
    isCleanupPending: (sectionKey: string) => state.cleanupPendingSections.has(sectionKey),

    async runCleanupSection({ key, todos }: FeedSection, action: 'mark_read' | 'archive'): Promise<void> {
      const open = todos.filter(todo => !isTodoDone(todo))
      if (open.length === 0 || state.cleanupPendingSections.has(key)) return
      state.cleanupPendingSections = new Set(state.cleanupPendingSections).add(key)

      // Taken before the request, so that the saved time is not delayed by the answer and the
      // animation.
      const changedAtMs = Date.now()
      const cleared = action === 'mark_read' ? await completeAll(open) : await archiveAll(open)
      // A to-do can be completed or disappear while the request runs, so only those still open are
      // animated.
      const leaving = cleared.filter(({ id }) => clearing.findOpen(id))
      await removeRows(leaving)
      // Leaves out to-dos that were completed elsewhere during the animation, which then need no
      // saving.
      const completed = leaving.filter(({ id }) => clearing.showCompleted(id))
      if (leaving.some(({ id }) => id === state.previewTodoId)) state.previewTodoId = null
      // For `mark_read`, `completeAll` has already completed the to-dos on the server. Archiving
      // changed only the mail, so each status is saved here.
      if (action === 'archive')
        await Promise.all(completed.map(({ id }) => clearing.saveCompleted(id, changedAtMs)))
      // Goes through `leaving`, not `completed`, because every held row needs its release.
      // Releasing before `showCompleted` would bring open rows back.
      for (const { id } of leaving) clearing.release(id)
      // Reads the current set again, so that another section which started meanwhile stays
      // pending.
      state.cleanupPendingSections = new Set(
        [...state.cleanupPendingSections].filter(pending => pending !== key),
      )
    },
  }
}
