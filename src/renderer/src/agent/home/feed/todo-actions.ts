// The actions for a single to-do. Its new status shows when the server has accepted it.

import { watch } from 'vue'
import { callMain, listenToMain } from '#renderer/core/bridge.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { agentTelemetry } from '#renderer/core/telemetry/agent-telemetry.ts'
import { track } from '#renderer/core/telemetry/use-tracking.ts'
import { dismissToast } from '#renderer/core/toasts.ts'
import { useAccountsStore } from '#renderer/mail/store/accounts.ts'
import type { Folder } from '#shared/types/account.ts'
import type { AgentTodo, TodoStatusChange } from '#shared/types/agent-todo.ts'
import { cleanupItemOf, createClearing, pause, ROW_EXIT_MS } from './clearing.ts'
import type { FeedContext } from './context.ts'
import type { navigation } from './navigation.ts'
import { findSourceFolderId } from './source-folder.ts'
import type { TodoSurface } from './state.ts'
import { isCalendarEventRow, isShownDone, isTodoDone, todoMessageId } from './todo-facts.ts'

/**
 * Limits the reason in usage events. The message for the user does not contain it.
 */
const MAXIMUM_REASON_LENGTH = 40
const MOVED_TOAST_MS = 4000

/**
 * `folders` serves to find the folder that the message is in now, while `folderId` is the
 * destination.
 */
type MoveTarget = Readonly<{ accountId: string; folderId: string; folders: readonly Folder[] }>

/**
 * What differs between archiving and moving. `failure` is both the key of the translated text and
 * the key under which the latest message is remembered. For `ask`, undefined alone means success,
 * so even an empty reason would count as a failure.
 */
type QuickAction = Readonly<{
  action: 'archive' | 'move'
  surface: TodoSurface
  failure: 'agent.home.quick.archiveFailed' | 'agent.home.quick.moveFailed'
  /** Returns the reason of a failure, or undefined. */
  ask: () => Promise<string | undefined>
}>

/**
 * There are two ways through these actions. Toggling and dismissing save the status first and then
 * change the list. Archiving and moving change the mail first and then complete the to-do, through
 * runQuickAction.
 */
export const todoActions = ({ state, shell, actions }: FeedContext<typeof navigation>) => {
  const clearing = createClearing({ state, shell })
  const roster = useAccountsStore()
  // Runs at once and again when the user id changes, so completions that are still unsaved are
  // sent whether the id is known before or after this feed is created.
  watch(() => roster.userId, clearing.saveRemainingCompleted, { immediate: true })
  const { t } = i18n.global

  /** Whether the row is being removed. */
  const isTodoClearing = ({ id }: AgentTodo): boolean => state.clearingCounts.has(id)
  const isQuickActionPending = ({ id }: AgentTodo): boolean => state.quickActionPendingIds.has(id)
  // Blocks toggling and dismissing while a status request is running or the row is being removed.
  const isBusy = (todo: AgentTodo): boolean => isTodoClearing(todo) || state.pendingTodoIds.has(todo.id)

  // The latest message for each key, so there are at most four entries. The id of the to-do is
  // kept to find the messages that a new attempt makes obsolete.
  const failures = new Map<string, Readonly<{ todoId: string; toastId: string }>>()
  /**
   * Shows only the latest message of each kind: messages stay until the user closes them, and without a network every attempt
   * fails.
   */
  const showFailure = (
    key: QuickAction['failure'] | 'agent.home.todoDoneFailed' | 'agent.home.todoDismissFailed',
    { id: todoId }: AgentTodo,
  ): void => {
    dismissToast(failures.get(key)?.toastId ?? '')
    failures.set(key, { todoId, toastId: shell.showToast({ tone: 'error', text: t(key), logKey: key }) })
  }
  /** Hides earlier messages about a to-do, because the user is trying again. */
  const withdrawFailures = (id: string): void => {
    for (const { todoId, toastId } of failures.values()) if (todoId === id) dismissToast(toastId)
  }

  /** Counts as saved if the server no longer has the to-do. */
  const saveStatus = async (change: TodoStatusChange) => {
    const startMs = performance.now()
    // Set before the first wait, so a second click in the same tick already finds the to-do busy.
    state.pendingTodoIds = new Set(state.pendingTodoIds).add(change.todoId)
    withdrawFailures(change.todoId)
    const answer = await callMain(main => main.nativeAgent?.homeTodoUpdate(change))
    // Done here, before the callers check the user, so the id does not stay pending if the user
    // has changed meanwhile.
    state.pendingTodoIds = without(state.pendingTodoIds, change.todoId)
    const isSaved = answer.success || answer.error.status === 404
    // Any saved status replaces a completion that is still waiting to be sent. Without this, a
    // to-do that was archived offline and then reopened would be completed again with the next
    // connection.
    if (isSaved) clearing.forgetUnsavedCompleted(change.todoId)
    return {
      isSaved,
      mailFailures: answer.success ? answer.data.failed : [],
      durationMs: Math.round(performance.now() - startMs),
    }
  }

  /** Moves the preview to another to-do when this one leaves the list. Returns whether the preview had to close. */
  const applyAndMovePreview = (
    todo: AgentTodo,
    fallbacks: readonly string[],
    showChange: () => void,
  ): boolean => {
    const isPreviewed = state.previewTodoId === todo.id
    // Has to be found before the change is shown, while the row still has its place among its
    // neighbours. The fallbacks were noted before the request, for a list that has changed since.
    // With "one", "two" and "three" open, completing "two" leads to "three".
    const next = isPreviewed ? actions.nextPreviewFrom(todo, fallbacks) : null
    showChange()
    if (isPreviewed) state.previewTodoId = next
    return isPreviewed && next === null
  }

  // Runs `ask` and, if the mail was changed, completes the to-do. Returns true once the mail has
  // changed, even if saving the new status fails, because that can be made up for later.
  const runQuickAction = async (todo: AgentTodo, quickAction: QuickAction): Promise<boolean> => {
    const { action, surface, failure, ask } = quickAction
    if (isTodoClearing(todo) || isQuickActionPending(todo)) return false
    const isSameUser = shell.fence()
    // Two clocks: the first measures the duration, the second gives the time of day that is saved
    // with the completion. It is taken before the request, so it is not later than the change of
    // the mail.
    const [startMs, changedAtMs] = [performance.now(), Date.now()]
    state.quickActionPendingIds = new Set(state.quickActionPendingIds).add(todo.id)
    clearing.hold(todo.id)
    withdrawFailures(todo.id)
    const reason = await ask()
    if (reason === undefined) {
      // The row keeps its old status during this pause, while it is leaving the list.
      await pause(ROW_EXIT_MS)
      const isCompleted = clearing.showCompleted(todo.id)
      // Checked after the pause, so a preview that the user has moved to another to-do in the
      // meantime stays open.
      if (state.previewTodoId === todo.id) state.previewTodoId = null
      if (isCompleted) await clearing.saveCompleted(todo.id, changedAtMs)
    }
    // Both marks are removed after success and failure alike, and before the check of the user.
    // Holds are counted, so each one needs exactly one release.
    clearing.release(todo.id)
    state.quickActionPendingIds = without(state.quickActionPendingIds, todo.id)
    // After a change of user there is neither a message nor a usage event, and the result is false
    // even if the mail was changed.
    if (!isSameUser()) return false

    if (reason !== undefined) showFailure(failure, todo)
    // After a success the duration also includes the pause for the row and the saving of the
    // status.
    agentTelemetry.todoQuickActionResult({
      surface,
      action,
      result: reason === undefined ? 'success' : 'failed',
      durationMs: performance.now() - startMs,
      reason: reason?.slice(0, MAXIMUM_REASON_LENGTH),
    })
    return reason === undefined
  }

  return {
    isTodoClearing,
    isQuickActionPending,
    canToggleTodo: (todo: AgentTodo) => !isBusy(todo),

    async toggleTodoDone(todo: AgentTodo): Promise<void> {
      if (isBusy(todo)) return
      const isSameUser = shell.fence()
      const status = isShownDone(todo) ? 'active' : 'completed'
      const isCompleting = status === 'completed'
      // Noted before the request, because the list can change while it runs. A reopened to-do
      // stays in the list, so it needs no fallbacks.
      const fallbacks = isCompleting ? actions.previewFallbacksFor(todo) : []
      const { isSaved, mailFailures, durationMs } = await saveStatus({ todoId: todo.id, status })
      if (!isSameUser()) return

      // Reads the list when it is called, not when the request started, so rows that arrived in
      // the meantime are kept.
      const showStatus = () =>
        shell.setTodos(shell.todos.map(row => (row.id === todo.id ? { ...row, status } : row)))
      let hasClosedPreview = false
      // Nothing was shown in advance, so after a failure the list needs no correction.
      if (!isSaved) showFailure('agent.home.todoDoneFailed', todo)
      else if (isCompleting) hasClosedPreview = applyAndMovePreview(todo, fallbacks, showStatus)
      else showStatus()
      track('agent_todo_done_toggled', {
        next_status: status,
        saved: isSaved,
        mark_read_queued:
          isCompleting && isSaved && mailFailures.length === 0 && cleanupItemOf(todo) !== undefined,
        preview_closed: hasClosedPreview,
        duration_ms: durationMs,
        mail_failure_code: (isCompleting && mailFailures[0]?.code) || null,
      })
    },

    /** `source` names the place of the button in usage events. */
    async dismissTodo(todo: AgentTodo, source: string): Promise<void> {
      // Rows of calendar events and rows that already show as done cannot be dismissed.
      if (isCalendarEventRow(todo) || isShownDone(todo) || isBusy(todo)) return
      const isSameUser = shell.fence()
      const fallbacks = actions.previewFallbacksFor(todo)
      const { isSaved, durationMs } = await saveStatus({ todoId: todo.id, status: 'dismissed' })
      if (!isSameUser()) return

      let hasClosedPreview = false
      // A dismissed to-do is taken out of the list, while a completed one stays there with its new
      // status.
      if (isSaved)
        hasClosedPreview = applyAndMovePreview(todo, fallbacks, () =>
          shell.setTodos(shell.todos.filter(({ id }) => id !== todo.id)),
        )
      else {
        // A list that has arrived in the meantime may already show the to-do as dismissed.
        const putBack = (row: AgentTodo): AgentTodo =>
          row.id === todo.id && row.status === 'dismissed' ? { ...row, status: todo.status } : row
        // Changes the row just if it shows as dismissed. If a newer list has it as completed, for
        // example, that status stays.
        shell.setTodos(shell.todos.map(putBack))
        showFailure('agent.home.todoDismissFailed', todo)
      }
      track('agent_todo_dismissed', {
        source,
        saved: isSaved,
        preview_closed: hasClosedPreview,
        duration_ms: durationMs,
      })
    },

    /** Returns whether the message was archived and the to-do completed. */
    async archiveTodo(todo: AgentTodo, surface: TodoSurface): Promise<boolean> {
      // A to-do without a message gives no item, and then there is nothing to archive.
      const item = cleanupItemOf(todo)
      if (!item || isTodoDone(todo)) return false
      const ask = async () => {
        const answer = await callMain(main =>
          main.nativeAgent?.homeCleanupBatch({ action: 'archive', items: [item] }),
        )
        if (!answer.success) return answer.error.code || 'ipc'
        // The request holds one item, so the first failure is the only one of interest. An empty
        // list gives undefined, which means success.
        const [failed] = answer.data.failed
        return failed && (failed.reason || 'failed')
      }
      return runQuickAction(todo, {
        action: 'archive',
        surface,
        failure: 'agent.home.quick.archiveFailed',
        ask,
      })
    },

    // Unlike archiving, this is also possible for a to-do that is already done. Its message is
    // then moved without naming the to-do in the request.
    async moveTodoToFolder(todo: AgentTodo, target: MoveTarget, surface: TodoSurface): Promise<boolean> {
      const emailId = todoMessageId(todo)
      if (!emailId) return false
      const { accountId, folderId: targetFolderId, folders } = target
      const ask = async () => {
        const opened = await callMain(main => main.mail?.openEmail({ emailId, accountId }))
        const email = opened.success ? opened.data.email : null
        if (!email) return 'email_not_found'
        const folderId = await findSourceFolderId(email, folders)
        // The message is already where it should go. No request is sent, but the action counts as
        // done and the to-do is completed.
        if (folderId === targetFolderId) return undefined
        const change = { emailId: email.id, accountId, targetFolderId, folderId }
        const ending = isTodoDone(todo) ? {} : { todoId: todo.id }
        const answer = await callMain(main => main.mail?.moveToFolder({ ...change, ...ending }))
        return answer.success ? undefined : answer.error.code || 'ipc'
      }
      // The queue accepts the move before the server answers. If the server refuses it, another toast says so.
      let isRefused = false
      // Has to start before the move is requested, because a refusal can arrive before the request
      // is answered.
      const stopListening = listenToMain(main =>
        main.mail?.onOpsDrainErrors(summary => {
          // Keeps a refusal once it was seen, even if later summaries contain none.
          isRefused ||=
            summary.accountId === accountId && summary.groups.some(({ opType }) => opType === 'move')
        }),
      )
      const isMoved = await runQuickAction(todo, {
        action: 'move',
        surface,
        failure: 'agent.home.quick.moveFailed',
        ask,
      })
      // Listening lasts through the pause for the row and the saving of the status, so a refusal
      // in that time still prevents the message of success.
      stopListening()
      const logKey = 'mail.toast.tier2.move.success'
      if (isMoved && !isRefused)
        shell.showToast({ tone: 'info', text: t(logKey, { n: 1 }, 1), logKey, duration: MOVED_TOAST_MS })
      return isMoved
    },
  }
}

/**
 * Returns a new set, because the state has to be replaced for a change to be noticed. An id that
 * is not in the set changes nothing.
 */
const without = (ids: ReadonlySet<string>, removed: string): ReadonlySet<string> =>
  new Set([...ids].filter(id => id !== removed))
