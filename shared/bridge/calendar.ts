import { event } from './table.ts'

export type CalendarEventsChange = Readonly<{
  /** "mail": an invitation has arrived. "rsvp": one was answered. "import": one was copied into `calendarId`. */
  action: 'delete' | 'mail' | 'rsvp' | 'import'
  platform?: string
  calendarId?: string
  /** Whose calendar it is, where that is known. */
  accountEmail: string | null
}>

/** The user's calendars and their events. */
export const calendarTable = {
  onEventsChanged: event<CalendarEventsChange>(),
} as const
