import { calendarTimeMs } from '#shared/calendar/event-time.ts'

/** After a night's sleep the reminders of a whole day come at once, and each says that its meeting is about to begin. */
const MISSED_MEETING_MS = 60 * 60_000
const DAY_MS = 24 * 60 * 60_000

/** False for a start that cannot be read: the user has asked for the reminder. */
export const isMeetingMissed = (startsAt: string, nowMs: number, allDay?: boolean): boolean => {
  // The backend writes some times without a zone, and means UTC.
  const startMs = calendarTimeMs(startsAt, 'UTC')
  if (startMs === null) return false
  // A birthday begins at midnight, here or in UTC, and is news all day.
  const isWholeDay = allDay ?? (startMs % DAY_MS === 0 || new Date(startMs).setHours(0, 0, 0, 0) === startMs)
  return nowMs - startMs > (isWholeDay ? DAY_MS : MISSED_MEETING_MS)
}
