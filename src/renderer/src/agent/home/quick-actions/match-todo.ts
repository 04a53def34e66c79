/*
 * Picks the to-do that belongs to an open message. The to-dos are first narrowed to open ones of
 * the same account, then gathered into one ranked list, from which the first preferred entry or
 * else the first entry is taken.
 */
import { sameEmail } from '#shared/mail/addresses.ts'
import type { AgentTodo } from '#shared/types/agent-todo.ts'
import { isCalendarEventRow, isShownDone, todoMessageId } from '../feed/todo-facts.ts'

export type TodoEmailAnchor = Readonly<{
  accountEmail: string
  messageId: string
  messageIdAliases?: readonly string[]
  threadId?: string | null
}>

/**
 * Finds the to-do of an open message. Prefers a to-do that `isPreferred` accepts, then one about the message itself over one
 * about its conversation.
 */
export const matchTodoForEmail = (
  todos: readonly AgentTodo[],
  { accountEmail, messageId, messageIdAliases = [], threadId }: TodoEmailAnchor,
  isPreferred: (todo: AgentTodo) => boolean = () => true,
): AgentTodo | null => {
  const open = todos.filter(
    todo => sameEmail(todo.meta.accountEmail, accountEmail) && !isSuggestionIneligible(todo),
  )
  const ids = [messageId, ...messageIdAliases].map(id => id.trim()).filter(Boolean)
  // A missing conversation must stay falsy here, because undefined would otherwise equal the
  // missing threadId of an unrelated to-do.
  const thread = threadId?.trim()
  // Looping over the ids outside and the to-dos inside lets the order of the ids decide. A to-do
  // can appear twice, which does no harm as one entry is taken.
  const candidates = [
    ...ids.flatMap(id => open.filter(todo => todoMessageId(todo) === id)),
    ...open.filter(({ meta }) => thread && meta.threadId?.trim() === thread),
  ]
  return candidates.find(isPreferred) ?? candidates[0] ?? null
}

const isSuggestionIneligible = (todo: AgentTodo): boolean =>
  isShownDone(todo) || todo.status === 'dismissed' || isCalendarEventRow(todo)
