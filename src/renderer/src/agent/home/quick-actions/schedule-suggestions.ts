// Suggests an event from the to-dos for the message that the user is reading.

import type { Pinia } from 'pinia'
import type { MailTodoPort } from '#renderer/core/ports/reader-ports.ts'
import type { AgentTodo } from '#shared/types/agent-todo.ts'
import { useNativeAgentShellStore } from '../../agent-shell-store.ts'
import { matchTodoForEmail } from './match-todo.ts'
import { buildSchedulePill } from './schedule-pill.ts'

export const createScheduleSuggestions = (
  pinia: Pinia,
): Pick<MailTodoPort, 'findScheduleSuggestion' | 'ensureTodosLoaded'> => {
  const shell = useNativeAgentShellStore(pinia)
  const scheduleOf = (todo: AgentTodo) => buildSchedulePill(todo)?.scheduleCalendar
  return {
    findScheduleSuggestion(anchor) {
      // The predicate holds only for to-dos whose pill carries an event, so one without a schedule
      // does not count here.
      const todo = matchTodoForEmail(shell.todos, anchor, candidate => scheduleOf(candidate) !== undefined)
      const scheduleCalendar = todo && scheduleOf(todo)
      return todo && scheduleCalendar ? { todo, scheduleCalendar } : null
    },
    ensureTodosLoaded() {
      if (shell.todos.length === 0) void shell.loadCachedTodos()
    },
  }
}
