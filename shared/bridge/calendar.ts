import { event } from './table.ts'

export type CalendarEventsChange = Readonly<{
  /** What has happened; "mail" for an invitation that has arrived. */
  action: string
  /** Whose calendar it is, where that is known. */
  accountEmail: string | null
}>

/** The user's calendars and their events. */
export const calendarTable = {
  onEventsChanged: event<CalendarEventsChange>(),
} as const
