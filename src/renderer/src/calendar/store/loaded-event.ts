import { byOwnCopyFirst } from '#shared/calendar/event-identity.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'

type EventRef = Readonly<{
  id: string | null
  source: string | null
  accountEmail?: string | undefined
  calendarId?: string | null | undefined
}>

/** A meeting has one id in the calendars of its host and its guests, and several of them can be the user's. */
export const findLoadedEvent = (
  events: readonly CalendarEvent[],
  { id, source, accountEmail, calendarId = null }: EventRef,
): CalendarEvent | undefined => {
  const copies = events.filter(event => event.id === id && event.source === source).sort(byOwnCopyFirst)
  const ofAccount = copies.filter(event => event.accountEmail === accountEmail)
  // The event itself may name its calendar otherwise than the list does, such as "primary".
  return ofAccount.find(event => (event.calendarId ?? null) === calendarId) ?? ofAccount[0] ?? copies[0]
}
