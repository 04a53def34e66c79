// Builds the button that adds the meeting of a to-do to the calendar.

import type { AgentTodo, TodoAgentAction } from '#shared/types/agent-todo.ts'
import type { TodoQuickPill } from '../todo-pill.ts'
import { resolveTodoQuickAction } from './resolve-action.ts'
import { partialScheduleFromSuggested } from './schedule-prefill.ts'

/** Returns null for a suggestion that adds no event. */
export const buildSchedulePillForAction = (todo: AgentTodo, entry: TodoAgentAction): TodoQuickPill | null => {
  if (resolveTodoQuickAction(todo, entry) !== 'schedule') return null
  const { id, label, prompt } = entry
  const scheduleCalendar = partialScheduleFromSuggested(entry)
  return {
    key: `schedule:${id || label}`,
    kind: 'schedule',
    icon: 'calendar',
    label,
    prompt,
    ...(scheduleCalendar && { scheduleCalendar }),
  }
}

/** Prefers the first suggestion with details of the event. */
export const buildSchedulePill = (todo: AgentTodo): TodoQuickPill | null => {
  const pills = (todo.brief?.agentCanDo ?? []).flatMap(entry => buildSchedulePillForAction(todo, entry) ?? [])
  return pills.find(pill => pill.scheduleCalendar) ?? pills[0] ?? null
}
