// Opens the message of a to-do, in a dialog or on the mail screen.

import { getCurrentScope, readonly, shallowRef } from 'vue'
import { requestWorkspace } from '#renderer/core/shell-requests.ts'
import { track } from '#renderer/core/telemetry/use-tracking.ts'
import { useEmailStore } from '#renderer/mail/store/email/email-store.ts'
import { useEmailReaderModalStore } from '#renderer/mail/store/reader-modal.ts'
import type { AgentTodo } from '#shared/types/agent-todo.ts'
import { useNativeAgentShellStore } from '../agent-shell-store.ts'
import { todoMessageId, todoSourceEmailRequest } from './feed/todo-facts.ts'
import { resolveTodoAccount } from './move-targets.ts'

export const useSourceEmail = () => {
  const shell = useNativeAgentShellStore()
  const scope = getCurrentScope()
  const openingEmailTodoIds = shallowRef<ReadonlySet<string>>(new Set())

  /** Ignores further requests for the same to-do while one is running. `accountId` is null if no account matches. */
  const openFrom = async (
    todo: AgentTodo,
    open: (emailId: string, accountId: string | null) => void,
  ): Promise<void> => {
    const emailId = todoMessageId(todo)
    if (!todo.meta.accountEmail || !emailId || openingEmailTodoIds.value.has(todo.id)) return
    openingEmailTodoIds.value = new Set([...openingEmailTodoIds.value, todo.id])
    const tellFailure = shell.prepareFailure()
    const account = await resolveTodoAccount(todo, 'todo-open-email')
    openingEmailTodoIds.value = new Set([...openingEmailTodoIds.value].filter(id => id !== todo.id))
    // The user has left the home or signed out.
    if (!scope?.active) return
    if (!account) tellFailure('agent.qev.emailLoadFailed')
    open(emailId, account?.id ?? null)
  }

  return {
    openingEmailTodoIds: readonly(openingEmailTodoIds),

    handleOpenSourceEmail: (todo: AgentTodo): Promise<void> =>
      openFrom(todo, (_, accountId) => {
        const request = accountId && todoSourceEmailRequest(todo, accountId)
        if (request) void useEmailReaderModalStore().open(request)
      }),

    /** Opens the message on the mail screen. */
    openTodoInMailbox: (todo: AgentTodo): Promise<void> =>
      openFrom(todo, (emailId, accountId) => {
        const { kind, category } = todo
        const result = accountId ? 'opened' : 'account_unresolved'
        track('agent_todo_mailbox_opened', { kind, category, result })
        if (!accountId) return
        useEmailStore().pendingOpenEmail = { emailId, accountId }
        requestWorkspace('mail')
      }),
  }
}
