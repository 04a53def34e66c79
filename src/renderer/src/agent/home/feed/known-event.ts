// Finds or builds the event of a to-do, even if no calendar on this device contains it.

import { byOwnCopyFirst } from '#shared/calendar/event-identity.ts'
import { sameEmail } from '#shared/mail/addresses.ts'
import type { CalendarEventResolution } from '#shared/types/agent-home.ts'
import type { AgentTodo } from '#shared/types/agent-todo.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'

export type FoundEvent = Extract<CalendarEventResolution, { found: true }>

/**
 * Chooses between several copies of a meeting with the same id, which can be in two accounts of the user or in a colleague's
 * calendar.
 */
export const findEventCopy = (
  events: readonly CalendarEvent[],
  eventId: string | undefined,
  accountEmail: string | undefined,
): CalendarEvent | null => {
  const copies = events.filter(({ id }) => id === eventId).sort(byOwnCopyFirst)
  return copies.find(copy => sameEmail(copy.accountEmail, accountEmail)) ?? copies[0] ?? null
}

const PLAIN = {
  kind: 'meeting',
  allDay: false,
  outOfOffice: null,
  recurring: false,
  recurrenceRule: null,
  isColleagueEvent: false,
  readOnly: false,
} as const

/** Builds an event from the to-do of a meeting. */
export const _fallbackCalendarEvent = (todo: AgentTodo): CalendarEvent => {
  const { id, text, summary, startTime, endTime, isAllDay, organizer, meta } = todo
  const { eventId, platform, location, due, accountEmail, meetingUrl } = meta
  const start = startTime || due || ''
  return {
    ...PLAIN,
    id: eventId || id,
    source: platform?.toLowerCase() === 'outlook' ? 'outlook' : 'google',
    title: text,
    ...(summary && { description: summary }),
    ...(location && { location }),
    startTime: start,
    endTime: endTime || start,
    allDay: isAllDay,
    ...(organizer && { organizerName: organizer }),
    ...(accountEmail && { accountEmail }),
    ...(meetingUrl && { meetingInfo: { isOnlineMeeting: true, meetingUrl } }),
  }
}

/** Builds an event from the server's answer about an e-mail invitation. */
export const eventOfInvitation = (
  { text, meta }: AgentTodo,
  { eventId, provider, summary, startTime, endTime, account }: FoundEvent,
): CalendarEvent => ({
  ...PLAIN,
  id: eventId,
  source: provider === 'outlook' ? 'outlook' : 'google',
  title: summary || text,
  startTime,
  endTime: endTime || startTime,
  accountEmail: account || meta.accountEmail,
})
