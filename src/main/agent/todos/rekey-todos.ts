import { omitUndefined } from '#shared/read-fields.ts'
import type { AgentTodo } from '#shared/types/agent-todo.ts'

type RekeyedTodos = Readonly<{ todos: readonly AgentTodo[]; changed: number }>

/** Lets to-dos follow IMAP messages that were moved: the new reference by the old one. */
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
