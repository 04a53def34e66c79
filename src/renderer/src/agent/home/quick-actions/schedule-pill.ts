// The button that puts the meeting of a to-do into the calendar.

import type { AgentTodo, TodoAgentAction } from '#shared/types/agent-todo.ts'
import type { TodoQuickPill } from '../todo-pill.ts'
import { resolveTodoQuickAction } from './resolve-action.ts'
import { partialScheduleFromSuggested } from './schedule-prefill.ts'

/** Null for an entry that puts nothing into the calendar. */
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

/** The first that says something of the event. */
export const buildSchedulePill = (todo: AgentTodo): TodoQuickPill | null => {
  const pills = (todo.brief?.agentCanDo ?? []).flatMap(entry => buildSchedulePillForAction(todo, entry) ?? [])
  return pills.find(pill => pill.scheduleCalendar) ?? pills[0] ?? null
}
