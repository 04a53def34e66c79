import { byOwnCopyFirst } from '#shared/calendar/event-identity.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'

type EventRef = Readonly<{
  id: string | null
  source: string | null
  accountEmail?: string | undefined
  calendarId?: string | null | undefined
}>

/**
 * Finds an event in the list. A meeting has the same id in the calendars of its host and its guests, and several of
 * these can be the user's.
 */
export const findLoadedEvent = (
  events: readonly CalendarEvent[],
  { id, source, accountEmail, calendarId = null }: EventRef,
): CalendarEvent | undefined => {
  const copies = events.filter(event => event.id === id && event.source === source).sort(byOwnCopyFirst)
  const ofAccount = copies.filter(event => event.accountEmail === accountEmail)
  // The event itself may call its calendar "primary" where the list has the calendar's id.
  return ofAccount.find(event => (event.calendarId ?? null) === calendarId) ?? ofAccount[0] ?? copies[0]
}
