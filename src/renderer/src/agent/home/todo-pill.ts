// A button of a to-do for what can be done about it.

import type { IconName } from '#renderer/core/icons.ts'
import type { TodoScheduleData } from '#shared/types/agent-todo.ts'

/** What the application does by itself. Everything else goes to the agent as a prompt. */
export const TODO_INPAGE_ACTIONS = [
  'rsvp',
  'schedule',
  'reply',
  'reply_all',
  'forward',
  'move',
  'archive',
] as const

export type TodoInPageAction = (typeof TODO_INPAGE_ACTIONS)[number]

export type TodoQuickPill = Readonly<{
  /** One of a kind within its to-do. */
  key: string
  label: string
  /** "menu": the agent does it. */
  kind: TodoInPageAction | 'menu'
  icon: IconName
  /** For the agent. May be empty. */
  prompt: string
  /** The event to create. */
  scheduleCalendar?: TodoScheduleData
  /** The name of a folder that may not exist. */
  suggestedFolder?: string
}>

/** A button beside the preview of a to-do, which also offers its skills, and to be done with it. */
export type TodoFollowUp = Readonly<
  Omit<TodoQuickPill, 'kind'> & {
    kind: TodoQuickPill['kind'] | 'skill' | 'done' | 'dismiss'
    /** Of a skill. */
    slug?: string
    /** The server has not answered yet. */
    pending?: boolean
  }
>

/** A button beside the preview of an event. */
export type CalendarFollowUp = Readonly<{
  key: string
  label: string
  kind: 'cal-join' | 'cal-respond' | 'cal-modify' | 'cal-delete' | 'cal-attach'
  icon: IconName
}>
