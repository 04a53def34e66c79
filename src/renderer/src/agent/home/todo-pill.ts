// The types of the buttons that a to-do offers.

import type { IconName } from '#renderer/core/icons.ts'
import type { TodoScheduleData } from '#shared/types/agent-todo.ts'

/** Actions that the application carries out itself. All others go to the agent as a prompt. */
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
  /** Unique within a to-do. */
  key: string
  label: string
  /** "menu" stands for an action of the agent. */
  kind: TodoInPageAction | 'menu'
  icon: IconName
  /** The request to the agent. May be empty. */
  prompt: string
  /** The event to create. */
  scheduleCalendar?: TodoScheduleData
  /** The name of a folder, which may not exist. */
  suggestedFolder?: string
}>

/** A button below the preview of a to-do. These also include skills, and actions that complete or dismiss the to-do. */
export type TodoFollowUp = Readonly<
  Omit<TodoQuickPill, 'kind'> & {
    kind: TodoQuickPill['kind'] | 'skill' | 'done' | 'dismiss'
    /** Only for a skill. */
    slug?: string
    /** The server has not answered yet. */
    pending?: boolean
  }
>

/** A button below the preview of an event. */
export type CalendarFollowUp = Readonly<{
  key: string
  label: string
  kind: 'cal-join' | 'cal-respond' | 'cal-modify' | 'cal-delete' | 'cal-attach'
  icon: IconName
}>
