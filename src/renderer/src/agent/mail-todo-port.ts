// What the reading view asks of the to-dos.

import type { Pinia } from 'pinia'
import { defineAsyncComponent } from 'vue'
import type { MailTodoPort } from '#renderer/core/ports/reader-ports.ts'
import type { AgentTodo } from '#shared/types/agent-todo.ts'
import { useNativeAgentShellStore } from './agent-shell-store.ts'
import { matchTodoForEmail } from './home/quick-actions/match-todo.ts'
import { buildSchedulePill } from './home/quick-actions/schedule-pill.ts'

export const createMailTodoPort = (pinia: Pinia): MailTodoPort => ({
  findScheduleSuggestion(anchor) {
    const scheduleOf = (todo: AgentTodo) => buildSchedulePill(todo)?.scheduleCalendar
    const { todos } = useNativeAgentShellStore(pinia)
    const todo = matchTodoForEmail(todos, anchor, candidate => scheduleOf(candidate) !== undefined)
    const scheduleCalendar = todo && scheduleOf(todo)
    return todo && scheduleCalendar ? { todo, scheduleCalendar } : null
  },
  ensureTodosLoaded() {
    const shell = useNativeAgentShellStore(pinia)
    if (shell.todos.length === 0) void shell.loadCachedTodos()
  },
  quickActionModal: defineAsyncComponent(() => import('./home/quick-actions/quick-action-modal.vue')),
})
