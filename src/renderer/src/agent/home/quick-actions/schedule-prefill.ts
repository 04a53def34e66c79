// Reads the event that a suggestion proposes. If the server has sent no structured event, builds one from the suggested
// texts.

import { calendarTimeMs } from '#shared/calendar/event-time.ts'
import { systemTimeZone, zonedWallClockISO } from '#shared/calendar/zoned-time.ts'
import type { TodoAgentAction, TodoScheduleData } from '#shared/types/agent-todo.ts'

const HOUR_MS = 3_600_000

const HAS_CLOCK = /^\d{4}-\d\d-\d\d[T ]\d\d:\d\d/
const HAS_OFFSET = /(?:Z|[+-]\d\d:?\d\d)$/
const BARE_DATE = /^\d{4}-\d\d-\d\d$/

/** An event with a title and a time can be created with a single click. Returns null if the suggestion has neither. */
export const partialScheduleFromSuggested = (entry: TodoAgentAction): TodoScheduleData | null => {
  if (entry.structuredData) return entry.structuredData
  const title = entry.suggestedTitle?.trim() || null
  const start = entry.suggestedStartTime?.trim() ?? ''
  const end = entry.suggestedEndTime?.trim() ?? ''
  if (!title && !start) return null

  const schedule: TodoScheduleData = {
    schemaVersion: 1,
    type: 'schedule_calendar',
    title,
    date: null,
    startTime: null,
    endTime: null,
    timezone: entry.suggestedTimezone || null,
    location: entry.suggestedLocation,
    description: null,
    attendees: [],
    allDay: false,
    calendarReady: false,
  }
  if (HAS_CLOCK.test(start)) {
    const times = toClockTimes(start, HAS_CLOCK.test(end) ? end : null, schedule.timezone)
    return { ...schedule, ...times, date: times.startTime.slice(0, 10), calendarReady: title !== null }
  }
  if (!BARE_DATE.test(start)) return schedule
  const endTime = BARE_DATE.test(end) ? end : start
  return { ...schedule, date: start, startTime: start, endTime, allDay: true }
}

/** Converts an absolute time to local time in the given zone, or else in the zone of the computer. */
const toClockTimes = (startTime: string, endTime: string | null, timezone: string | null) => {
  if (!HAS_OFFSET.test(startTime)) return { startTime, endTime, timezone }
  const zone = timezone ?? systemTimeZone()
  const isEndMoved = endTime !== null && (timezone === null || HAS_OFFSET.test(endTime))
  return {
    startTime: rebaseInstantToZone(startTime, zone),
    endTime: isEndMoved ? rebaseInstantToZone(endTime, zone) : endTime,
    timezone: zone,
  }
}

/** Returns the time unchanged when the time or the zone is invalid. */
const rebaseInstantToZone = (time: string, zone: string): string => {
  const timeMs = calendarTimeMs(time, systemTimeZone())
  if (timeMs === null) return time
  try {
    return zonedWallClockISO(new Date(timeMs), zone)
  } catch {
    return time
  }
}

/**
 * Returns a valid end time. If the end is missing or not after the start, it is one hour after the start, in the same format.
 * Times that cannot be read stay unchanged.
 */
export const resolveTimedEndTime = (start: string | null, end: string | null): string | null => {
  if (!start) return end
  const from = readWrittenTime(start)
  if (!from) return end || start
  if (end) {
    const to = readWrittenTime(end)
    if (!to) return end
    const lengthMs =
      from.instantMs !== null && to.instantMs !== null
        ? to.instantMs - from.instantMs
        : to.wallClockMs - from.wallClockMs
    if (lengthMs > 0) return end
  }
  const later = new Date(from.wallClockMs + HOUR_MS).toISOString()
  return `${later.slice(0, 10)}${start.slice(10, 11)}${later.slice(11, 16)}${start.slice(16)}`
}

/** Only a time with an offset is an absolute time. `wallClockMs` treats the local time as if it were UTC. */
const readWrittenTime = (time: string) => {
  const [, clockTime, offset] =
    /^(\d{4}-\d\d-\d\d[T ]\d\d:\d\d(?::\d\d(?:\.\d+)?)?)(Z|[+-]\d\d:?\d\d)?$/.exec(time) ?? []
  const wallClockMs = clockTime ? calendarTimeMs(clockTime, 'UTC') : null
  return wallClockMs === null ? null : { wallClockMs, instantMs: offset ? calendarTimeMs(time, 'UTC') : null }
}
