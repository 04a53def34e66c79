import { isTransientError, VURaziError } from '#main/foundation/http/errors.ts'
import type { AgentTodo } from '#shared/types/agent-todo.ts'
import type { ImapMessageMove } from '#shared/types/op-queue.ts'
import { checkAgentEnvelope } from '../api-envelope.ts'
import type { TodoFeed } from './feed.ts'
import { rekeyTodoAnchors } from './rekey-todos.ts'
import { todoLog as log, type TodoContext, type TodoUser } from './todo-context.ts'

const REOPEN_CHECK_MS = 2000
/** Two minutes: the rows of a long section leave one after the other. */
const REOPEN_CHECKS = 60
/** Without a network. */
const LONGEST_REOPEN_WAIT_MS = 60_000

export const todoChangeOperations = (context: TodoContext, feed: TodoFeed) => {
  /**
   * Throws when the server does not take the status, also when it has no such to-do any more. A late one comes from before
   * the to-do was reopened, and no longer counts then.
   */
  const updateTodo = async (todoId: string, status: string, isLate = false): Promise<void> => {
    const user = context.user()
    if (!user) throw new Error('not_authenticated')
    if (isLate && user.reopenedIds.has(todoId)) throw new Error('mail_change_refused')
    user.reopenedIds.delete(todoId)
    const intent = user.statusIntents.record(todoId, status, user.todoRequests)
    try {
      const change = { todo_id: todoId, status }
      checkAgentEnvelope(await context.requests.post('/api/velmora-agent/update-todo', change))
      user.savedStatuses.set(todoId, status)
    } catch (error) {
      const isWithdrawn = !isGone(error) && user.statusIntents.withdraw(todoId, intent)
      // The cached to-dos show the status already.
      if (isWithdrawn && intent.isApplied && !user.over.aborted) feed.fetchAllAnew('intent_withdrawn')
      throw error
    }
  }

  const reopen = async (user: TodoUser, todoId: string, changedAtMs: number): Promise<void> => {
    const statusBefore = changedAtMs < user.sinceMs ? 'completed' : 'active'
    let waitMs = REOPEN_CHECK_MS
    for (let checks = 0; checks < REOPEN_CHECKS; ) {
      let isAnswered = true
      // The window completes a to-do only once its row has left, and a quick server has refused the change before.
      if ((user.savedStatuses.get(todoId) ?? statusBefore) === 'completed')
        try {
          const saving = updateTodo(todoId, 'active')
          // A late status can come before the answer, and would win.
          user.reopenedIds.add(todoId)
          await saving
          return log.info(`todo reopened todo_id:${todoId} reason:mail_change_refused`)
        } catch (error) {
          log.warn(`todo not reopened todo_id:${todoId}`, error)
          if (isGone(error)) return
          isAnswered = !isTransientError(error)
        }
      await new Promise<void>(resolve => context.clock.startTimer(waitMs, resolve))
      if (user.over.aborted) return
      if (isAnswered) checks++
      waitMs = isAnswered ? REOPEN_CHECK_MS : Math.min(2 * waitMs, LONGEST_REOPEN_WAIT_MS)
    }
  }

  /** Its mail was to be archived or moved at that time, and stays where it was. Never fails. */
  const reopenTodo = async (todoId: string, changedAtMs: number): Promise<void> => {
    const user = context.user()
    if (!user) return
    void context.todosToReopen.add([todoId, changedAtMs])
    await reopen(user, todoId, changedAtMs)
    if (!user.over.aborted) await context.todosToReopen.remove(todoId)
  }

  return {
    updateTodo,
    reopenTodo,

    /** The application can have ended before. */
    async reopenRemainingTodos(): Promise<void> {
      const user = context.user()
      for (const todo of await context.todosToReopen.read()) if (!user?.over.aborted) void reopenTodo(...todo)
    },

    /** From the cached ones. */
    async getTodoById(todoId: string): Promise<AgentTodo | undefined> {
      const { todos } = await context.cache.read()
      return todos.find(({ id }) => id === todoId)
    },

    /** Lets to-dos follow their messages, here and for the user's other devices. Never fails. */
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
      const counts = `moves:${newIds.size} local:${changed}`
      try {
        await context.requests.post('/api/velmora-agent/rekey-todo-messages', {
          moves: [...newIds].map(([oldId, newId]) => ({ old_message_id: oldId, new_message_id: newId })),
        })
        log.info(`todos rekeyed for moved imap messages ${counts}`)
      } catch (error) {
        log.warn(`todos rekey post failed ${counts}`, error)
      }
    },
  }
}

const isGone = (error: unknown): boolean => error instanceof VURaziError && error.status === 404
