// Finds the event that a reminder, a link or another screen asks for, among the loaded ones.

import type { EventFocus } from '#renderer/core/ports/calendar-entry-port.ts'
import { sameCalendarEvent } from '#shared/calendar/event-identity.ts'
import { calendarTimeMs } from '#shared/calendar/event-time.ts'
import type { CalendarAccount } from '#shared/types/calendar-accounts.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'

const SAME_START_MS = 60_000

/** Null when no event matches, or more than one. Times without a zone are read in `timezone`. */
export const resolveFocusEvent = (
  focus: EventFocus,
  events: readonly CalendarEvent[],
  accounts: readonly CalendarAccount[],
  timezone: string,
): CalendarEvent | null => {
  const { eventId, source, accountId, calendarId, title = '', openDetails } = focus
  const account = accounts.find(({ id, platform }) => id === accountId && (!source || platform === source))
  const primaryId = account?.calendars.find(({ isPrimary }) => isPrimary)?.id

  const candidates = events.filter(
    event =>
      (!source || event.source === source) &&
      (!accountId || event.accountId === accountId) &&
      (!calendarId || sameCalendarEvent(event, { ...event, calendarId }, primaryId)),
  )
  const named = candidates.find(({ id }) => id === eventId)
  if (named) return named
  // Showing the details of another event would mislead.
  if (eventId && openDetails) return null

  const start = calendarTimeMs(focus.startTimeIso, timezone)
  if (start === null) return null
  const simultaneous = candidates.filter(({ startTime }) => {
    const eventStart = calendarTimeMs(startTime, timezone)
    return eventStart !== null && Math.abs(eventStart - start) < SAME_START_MS
  })
  const titled = simultaneous.filter(event => title.trim() && normal(event.title) === normal(title))
  const [match, ...others] = titled.length > 0 ? titled : simultaneous
  return match && others.length === 0 ? match : null
}

const normal = (title: string): string => title.trim().toLowerCase()
