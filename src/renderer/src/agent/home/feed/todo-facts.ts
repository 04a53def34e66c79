// What all files of the feed read off a to-do.

import type { AgentTodo } from '#shared/types/agent-todo.ts'
import type { OpenEmailQuery } from '#shared/types/reading.ts'

export const isTodoDone = ({ status }: Pick<AgentTodo, 'status'>): boolean => status === 'completed'

/** Also one whose mail the user has answered. */
export const isShownDone = (todo: Pick<AgentTodo, 'status' | 'staleReason'>): boolean =>
  isTodoDone(todo) || (todo.status === 'stale' && todo.staleReason === 'outbound_replied')

/** A meeting, in contrast to mail about one. */
export const isCalendarEventRow = ({ kind, startTime }: Pick<AgentTodo, 'kind' | 'startTime'>): boolean =>
  kind === 'calendar' && Boolean(startTime)

/** The message behind a to-do. */
export const todoMessageId = ({ meta }: Pick<AgentTodo, 'meta'>): string | undefined =>
  meta.messageId || meta.emailId

/** Opens that message in the reader. */
export const todoSourceEmailRequest = (
  todo: Pick<AgentTodo, 'meta'>,
  accountId: string,
): OpenEmailQuery | null => {
  const emailId = todoMessageId(todo)
  return emailId ? { emailId, accountId } : null
}

const DATE_ONLY = /^(\d{4})-(\d{2})-(\d{2})$/

/** Epoch milliseconds, 0 without a time. A date alone is midnight here, not in Greenwich. */
export const parseIsoMs = (time: string | null | undefined): number => {
  if (!time) return 0
  const date = DATE_ONLY.exec(time)
  const ms = date
    ? new Date(Number(date[1]), Number(date[2]) - 1, Number(date[3])).getTime()
    : Date.parse(time)
  return Number.isNaN(ms) ? 0 : ms
}

/** When something last happened to it. Rows are sorted by it. */
export const todoRecencyMs = ({ updatedAt, firstSeenAt, meta }: AgentTodo): number =>
  parseIsoMs(updatedAt) || parseIsoMs(firstSeenAt) || parseIsoMs(meta.date)

/** The time that its row names. */
export const todoLabelTime = ({ meta, updatedAt }: AgentTodo): string | null =>
  meta.due || meta.date || updatedAt
