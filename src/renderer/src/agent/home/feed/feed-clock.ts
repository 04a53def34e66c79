// The clock of the to-do list. It advances only when a row, a badge or a section changes, because everything that reads it is
// then redrawn.

import { startOfDay } from '#renderer/composables/today.ts'
import type { AgentTodo } from '#shared/types/agent-todo.ts'
import type { FeedContext } from './context.ts'
import { _upcomingBadgeStateAt, _upcomingEndedAt, isMeetingPast } from './meeting-times.ts'
import type { meetings } from './meetings.ts'
import { isCalendarEventRow, isTodoDone, parseIsoMs, todoLabelTime, todoRecencyMs } from './todo-facts.ts'

const CHECK_MS = 5000
const MINUTE_MS = 60_000
const WEEK_MS = 7 * 24 * 60 * MINUTE_MS

export const feedClock = ({ state, shell, actions }: FeedContext<typeof meetings>) => {
  let timer: ReturnType<typeof setInterval> | undefined

  const check = (): void => {
    const [beforeMs, nowMs] = [state.nowTick, Date.now()]
    if (_clockFingerprint(shell.todos, nowMs) === _clockFingerprint(shell.todos, beforeMs)) return
    state.nowTick = nowMs
    if (startOfDay(new Date(nowMs)) !== startOfDay(new Date(beforeMs))) void actions.loadTodayEvents()
  }

  return {
    startClock(): void {
      if (timer !== undefined) return
      state.nowTick = Date.now()
      timer = setInterval(check, CHECK_MS)
    },
    stopClock(): void {
      clearInterval(timer)
      timer = undefined
    },
  }
}

/** Summarises everything in the list that depends on the time. The text changes exactly when the list looks different. */
export const _clockFingerprint = (todos: readonly AgentTodo[], nowMs: number): string => {
  const now = new Date(nowMs)
  const bucketOf = dayBuckets(nowMs)
  const parts = [`d${now.getFullYear()}-${now.getMonth()}-${now.getDate()}`]
  let isMeetingAhead = false
  for (const todo of todos) {
    parts.push(`${todo.id}~${bucketOf(todoRecencyMs(todo))}~${bucketOf(parseIsoMs(todoLabelTime(todo)))}`)
    if (!isCalendarEventRow(todo)) continue
    const isPast = isMeetingPast(todo, nowMs)
    const badge = _upcomingBadgeStateAt(todo, nowMs)
    const state = [isPast && 'p', _upcomingEndedAt(todo, nowMs) && 'e'].filter(Boolean).join('')
    parts.push(`${todo.id}:${state}:${badge ? badge.kind + ('minutes' in badge ? badge.minutes : '') : ''}`)
    isMeetingAhead ||= !isPast && !isTodoDone(todo)
  }
  // Rounds like the badges, so that both change at the same moment.
  if (isMeetingAhead) parts.push(`m${Math.ceil(nowMs / MINUTE_MS - 0.5)}`)
  return parts.join('|')
}

/** Distinguishes days as precisely as the labels of the rows do. */
const dayBuckets = (nowMs: number): ((timeMs: number) => string) => {
  const [yesterday, today, tomorrow] = [-1, 0, 1].map(days => startOfDay(new Date(nowMs), days)) as [
    number,
    number,
    number,
  ]
  return timeMs => {
    if (!timeMs) return ''
    if (timeMs >= tomorrow) return 'later'
    if (timeMs >= today) return 'today'
    if (timeMs >= yesterday) return 'yesterday'
    return nowMs - timeMs < WEEK_MS ? 'week' : 'earlier'
  }
}
