import { isTransientError, VURaziError } from '#main/foundation/http/errors.ts'
import { omitUndefined } from '#shared/read-fields.ts'
import type { AgentTodo } from '#shared/types/agent-todo.ts'
import type { ImapMessageMove } from '#shared/types/op-queue.ts'
import { checkAgentEnvelope } from '../api-envelope.ts'
import type { TodoFeed } from './feed.ts'
import { todoLog as log, type TodoContext } from './todo-context.ts'

type RekeyedTodos = Readonly<{ todos: readonly AgentTodo[]; changed: number }>

const FIRST_REOPEN_WAIT_MS = 2000
const LONGEST_REOPEN_WAIT_MS = 60_000

export const todoChangeOperations = (context: TodoContext, feed: TodoFeed) => {
  /**
   * Changes the status of a to-do. Throws when the server refuses, also because it does not have the to-do any more. If
   * the status results from a change of the to-do's mail, made at `mailChangedAtMs`, it is dropped once a server has
   * refused that change.
   */
  const updateTodo = async (todoId: string, status: string, mailChangedAtMs = Infinity): Promise<void> => {
    const user = context.user()
    if (!user) throw new Error('not_authenticated')
    const isRefused = () => mailChangedAtMs <= (user.refusedChanges.get(todoId) ?? -1)
    if (isRefused()) throw new Error('mail_change_refused')
    const intent = user.statusIntents.record(todoId, status, user.todoRequests)
    try {
      const change = { todo_id: todoId, status }
      checkAgentEnvelope(await context.requests.post('/api/velmora-agent/update-todo', change))
      user.savedStatuses.set(todoId, status)
    } catch (error) {
      const isWithdrawn = !isGone(error) && user.statusIntents.withdraw(todoId, intent)
      // The cached to-dos already show the status.
      if (isWithdrawn && intent.isApplied && !user.over.aborted) feed.fetchAllAnew('intent_withdrawn')
      throw error
    }
    // The refusal has arrived meanwhile.
    if (isRefused()) void reopenTodo(todoId, mailChangedAtMs)
  }

  /** Returns false when it has to be tried again. */
  const reopen = async (todoId: string): Promise<boolean> => {
    try {
      await updateTodo(todoId, 'active')
      log.info('todo reopened', { todoId, reason: 'mail_change_refused' })
      return true
    } catch (error) {
      log.warn('todo not reopened', { todoId }, error)
      return !isTransientError(error)
    }
  }

  /** Opens a to-do again whose mail could not be archived or moved and stays where it was. Never fails. */
  const reopenTodo = async (todoId: string, mailChangedAtMs: number): Promise<void> => {
    const user = context.user()
    if (!user) return
    user.refusedChanges.set(todoId, mailChangedAtMs)
    // The user can change the status, also between two attempts.
    const isCompleted = () => (user.savedStatuses.get(todoId) ?? 'completed') === 'completed'
    if (!isCompleted()) return
    void context.todosToReopen.add([todoId, mailChangedAtMs])
    let waitMs = FIRST_REOPEN_WAIT_MS
    while (isCompleted() && !(await reopen(todoId))) {
      await new Promise<void>(resolve => context.clock.startTimer(waitMs, resolve))
      if (user.over.aborted) return
      waitMs = Math.min(2 * waitMs, LONGEST_REOPEN_WAIT_MS)
    }
    if (!user.over.aborted) await context.todosToReopen.remove(todoId)
  }

  return {
    updateTodo,
    reopenTodo,

    /** Continues with to-dos that were not opened again before the application ended. */
    async reopenRemainingTodos(): Promise<void> {
      const user = context.user()
      for (const todo of await context.todosToReopen.read()) if (!user?.over.aborted) void reopenTodo(...todo)
    },

    /** Finds a cached to-do. */
    async getTodoById(todoId: string): Promise<AgentTodo | undefined> {
      const { todos } = await context.cache.read()
      return todos.find(({ id }) => id === todoId)
    },

    /**
     * Updates to-dos whose messages have new ids, on this device and on the server for the user's other devices. Never
     * fails.
     */
    async rekeyMovedImapMessages(moves: readonly ImapMessageMove[]): Promise<void> {
      const user = context.user()
      const newIds = new Map(moves.map(({ oldId, newId }) => [oldId, newId]))
      if (!user || newIds.size === 0) return
      let changed = 0
      await context.changeTodos(user, cached => {
        const rekeyed = rekeyTodoAnchors(cached.todos, newIds)
        changed = rekeyed.changed
        return changed > 0 ? { ...cached, todos: rekeyed.todos } : undefined
      })
      if (user.over.aborted) return
      const counts = { moves: newIds.size, local: changed }
      try {
        await context.requests.post('/api/velmora-agent/rekey-todo-messages', {
          moves: [...newIds].map(([oldId, newId]) => ({ old_message_id: oldId, new_message_id: newId })),
        })
        log.info('todos rekeyed for moved imap messages', counts)
      } catch (error) {
        log.warn('todos rekey post failed', counts, error)
      }
    },
  }
}

const isGone = (error: unknown): boolean => error instanceof VURaziError && error.status === 404

/** Replaces the ids of moved IMAP messages in to-dos. `moves` maps old ids to new ones. */
export const rekeyTodoAnchors = (
  todos: readonly AgentTodo[],
  moves: ReadonlyMap<string, string>,
): RekeyedTodos => {
  let changed = 0
  const rekeyed = todos.map(todo => {
    const messageId = moves.get(todo.meta.messageId ?? '')
    const emailId = moves.get(todo.meta.emailId ?? '')
    if (messageId === undefined && emailId === undefined) return todo
    changed++
    return { ...todo, meta: { ...todo.meta, ...omitUndefined({ messageId, emailId }) } }
  })
  return { todos: rekeyed, changed }
}
