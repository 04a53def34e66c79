// Calculates when the meeting of a to-do begins and ends.

import { startOfDay } from '#renderer/composables/today.ts'
import type { AgentTodo } from '#shared/types/agent-todo.ts'
import { parseIsoMs } from './todo-facts.ts'

const MINUTE_MS = 60_000
const DEFAULT_LENGTH_MS = 60 * MINUTE_MS
/** How long a meeting stays in the list after its end. */
const SHOWN_AFTER_END_MS = 30 * MINUTE_MS

type Meeting = Pick<AgentTodo, 'startTime' | 'endTime' | 'isAllDay' | 'meta'>

/** "in" includes the minutes until the meeting begins. */
export type MeetingBadge = Readonly<{ kind: 'live' }> | Readonly<{ kind: 'in'; minutes: number }>

/** Returns 0 when the time cannot be read. */
export const meetingStartMs = ({ startTime, isAllDay, meta }: Meeting): number =>
  readTime(startTime || meta.due, isAllDay)

/** Returns infinity when the start cannot be read, so the meeting never ends. */
export const meetingEndMs = (meeting: Meeting): number => {
  const { endTime, isAllDay } = meeting
  const startMs = meetingStartMs(meeting)
  const endMs = readTime(endTime, isAllDay)
  if (!isAllDay) return startMs ? endMs || startMs + DEFAULT_LENGTH_MS : Number.POSITIVE_INFINITY
  // Some servers set the end of a one-day event to its start.
  if (endMs > startMs) return endMs
  return startMs ? startOfDay(new Date(startMs), 1) : Number.POSITIVE_INFINITY
}

export const _upcomingEndedAt = (meeting: Meeting, nowMs: number): boolean => nowMs >= meetingEndMs(meeting)

export const isMeetingPast = (meeting: Meeting, nowMs: number): boolean =>
  nowMs >= meetingEndMs(meeting) + SHOWN_AFTER_END_MS

export const _upcomingBadgeStateAt = (meeting: Meeting, nowMs: number): MeetingBadge | null => {
  const startMs = meetingStartMs(meeting)
  if (meeting.isAllDay || !startMs || nowMs >= meetingEndMs(meeting)) return null
  if (nowMs >= startMs) return { kind: 'live' }
  return { kind: 'in', minutes: Math.max(1, Math.round((startMs - nowMs) / MINUTE_MS)) }
}

/** Matches a date, or midnight in any time zone. */
const WHOLE_DAY = /^(\d{4}-\d{2}-\d{2})(?:[T ]00:00(?::00(?:\.0+)?)?(?:Z|[+-]\d{2}:?\d{2})?)?$/i

/** A whole day has no time zone: it begins at midnight wherever the user is. */
const readTime = (time: string | null | undefined, isAllDay: boolean): number =>
  parseIsoMs((isAllDay && WHOLE_DAY.exec(time ?? '')?.[1]) || time)
