import { getDateTimeFormat } from '#renderer/core/i18n/i18n.ts'
import { calendarTimeMs } from '#shared/calendar/event-time.ts'
import { isValidTimeZone, systemTimeZone } from '#shared/calendar/zoned-time.ts'
import type { TodoScheduleData } from '#shared/types/agent-todo.ts'
import { resolveTimedEndTime } from './schedule-prefill.ts'

/**
 * Formats the time of a proposed event in its own time zone. Returns an empty text if the time is unknown, and the original
 * text if the zone is invalid.
 */
export const describeScheduleTime = (
  { allDay, date, startTime, endTime, timezone }: TodoScheduleData,
  locale: string,
): string => {
  if (allDay) return date ?? ''
  const zone = timezone || systemTimeZone()
  const times = [startTime, resolveTimedEndTime(startTime, endTime)].map(time =>
    describeTime(time, zone, locale),
  )
  return [...new Set(times)].filter(Boolean).join(' – ')
}

const describeTime = (time: string | null, timeZone: string, locale: string): string => {
  const timeMs = time && isValidTimeZone(timeZone) && calendarTimeMs(time, timeZone)
  if (typeof timeMs !== 'number') return time ?? ''
  const shown = {
    weekday: 'short',
    month: 'short',
    day: 'numeric',
    hour: 'numeric',
    minute: '2-digit',
  } as const
  return getDateTimeFormat(locale, { ...shown, timeZone }).format(timeMs)
}
