// Decides which of the assistant's suggestions the application can carry out itself.

import type { AgentTodo, TodoAgentAction } from '#shared/types/agent-todo.ts'
import { todoMessageId } from '../feed/todo-facts.ts'
import { TODO_INPAGE_ACTIONS, type TodoInPageAction } from '../todo-pill.ts'

/** The actions that a row of the home offers. */
export const TODO_ROW_ACTIONS: ReadonlySet<string> = new Set<TodoInPageAction>([
  'schedule',
  'rsvp',
  'move',
  'archive',
])

/** Actions in other applications, even if their words would match one of ours. */
const CROSS_SURFACE = /teams|slack|drive/

/** The first match counts: "Reply and schedule the meeting" is about the calendar. */
const ACTION_WORDS: readonly (readonly [action: TodoInPageAction, words: RegExp])[] = [
  ['rsvp', /rsvp|respond|accept|invitation/],
  ['schedule', /schedule|meeting|calendar|\bevent\b/],
  ['reply_all', /reply(?:[\s-]?| to )all/],
  ['reply', /reply/],
  ['forward', /forward/],
  ['archive', /archive/],
  ['move', /move|file to|label/],
]

/** Returns an empty text if only the agent can carry out the suggestion. */
export const resolveTodoQuickAction = (todo: AgentTodo, entry: TodoAgentAction): TodoInPageAction | '' => {
  if (!todo.meta.accountEmail) return ''
  const text = `${entry.id} ${entry.label}`.toLowerCase()
  if (CROSS_SURFACE.test(text)) return ''
  const action = entry.kind === 'quick' ? quickActionOf(entry, text) : hasCalendarPrefill(entry) && 'schedule'
  return action && (action === 'schedule' || hasMessageAnchor(todo)) ? action : ''
}

const quickActionOf = ({ actionType }: TodoAgentAction, text: string): TodoInPageAction | undefined =>
  TODO_INPAGE_ACTIONS.find(action => action === actionType) ??
  ACTION_WORDS.find(([, words]) => words.test(text))?.[0]

const hasCalendarPrefill = (entry: TodoAgentAction): boolean =>
  entry.structuredData !== null ||
  [entry.suggestedTitle, entry.suggestedStartTime, entry.suggestedEndTime].some(text => text?.trim())

const hasMessageAnchor = (todo: AgentTodo): boolean => Boolean(todoMessageId(todo) || todo.meta.threadId)
