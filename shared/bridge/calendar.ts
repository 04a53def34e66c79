import { event, operation } from './table.ts'

export type CalendarEventsChange = Readonly<{
  /** "mail": an invitation has arrived. "rsvp": one was answered. "import": one was copied into `calendarId`. */
  action: 'delete' | 'mail' | 'rsvp' | 'import'
  platform?: string
  calendarId?: string
  /** Whose calendar it is, where that is known. */
  accountEmail: string | null
}>

type CalendarPlatform = 'google' | 'outlook'

export type CalendarConnectRequest = Readonly<{
  platform: CalendarPlatform
  /** Joined with commas; without them mail and calendar. */
  scopes?: string
  /** Which of them the account lacks. */
  missingScopes?: readonly string[]
}>

/** The user's calendars and their events. */
export const calendarTable = {
  /** Asks the user in the browser to grant more. The account comes back with its new permissions later. */
  startConnect: operation<[request: CalendarPlatform | CalendarConnectRequest], true>(),
  onEventsChanged: event<CalendarEventsChange>(),
} as const
