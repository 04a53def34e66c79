// Basic properties of a to-do that all files of the feed use.

import type { AgentTodo } from '#shared/types/agent-todo.ts'
import type { OpenEmailQuery } from '#shared/types/reading.ts'

export const isTodoDone = ({ status }: Pick<AgentTodo, 'status'>): boolean => status === 'completed'

/** Includes to-dos that are done because the user has answered the mail. */
export const isShownDone = (todo: Pick<AgentTodo, 'status' | 'staleReason'>): boolean =>
  isTodoDone(todo) || (todo.status === 'stale' && todo.staleReason === 'outbound_replied')

/** True for a meeting, but not for mail about one. */
export const isCalendarEventRow = ({ kind, startTime }: Pick<AgentTodo, 'kind' | 'startTime'>): boolean =>
  kind === 'calendar' && Boolean(startTime)

/** The id of the message that the to-do is about. */
export const todoMessageId = ({ meta }: Pick<AgentTodo, 'meta'>): string | undefined =>
  meta.messageId || meta.emailId

/** Builds the request that opens that message. */
export const todoSourceEmailRequest = (
  todo: Pick<AgentTodo, 'meta'>,
  accountId: string,
): OpenEmailQuery | null => {
  const emailId = todoMessageId(todo)
  return emailId ? { emailId, accountId } : null
}

const DATE_ONLY = /^(\d{4})-(\d{2})-(\d{2})$/

/** Returns epoch milliseconds, or 0 without a valid time. A date without a time means midnight in the local time zone. */
export const parseIsoMs = (time: string | null | undefined): number => {
  if (!time) return 0
  const date = DATE_ONLY.exec(time)
  const ms = date
    ? new Date(Number(date[1]), Number(date[2]) - 1, Number(date[3])).getTime()
    : Date.parse(time)
  return Number.isNaN(ms) ? 0 : ms
}

/** The time of the last change. Rows are sorted by it. */
export const todoRecencyMs = ({ updatedAt, firstSeenAt, meta }: AgentTodo): number =>
  parseIsoMs(updatedAt) || parseIsoMs(firstSeenAt) || parseIsoMs(meta.date)

/** The time that the row shows. */
export const todoLabelTime = ({ meta, updatedAt }: AgentTodo): string | null =>
  meta.due || meta.date || updatedAt
