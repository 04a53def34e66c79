import type { CalendarAccount } from '#shared/types/calendar-accounts.ts'
import type { CalendarEvent, CalendarWindow } from '#shared/types/calendar-event.ts'

/** The beginning of the ids of all events from the calendars of IMAP accounts. The server does not know these ids. */
export const IMAP_CALENDAR_EVENT_PREFIX = 'imap-caldav:'

/**
 * Whether a CalDAV login is that of a mail address. Some servers use the whole address, some only the part before the
 * @.
 */
export const isLoginOfMailbox = (username: string | null, address: string): boolean => {
  const [whole, name] = [address.toLowerCase(), address.toLowerCase().split('@', 1)[0]]
  return [whole, name].includes((username ?? '').toLowerCase())
}

/** Without `calendarIds`, or with an empty list, the window covers all calendars. */
export type ImapCalendarWindow = CalendarWindow & Readonly<{ calendarIds?: readonly string[] }>

/**
 * Reads the calendars of IMAP accounts. If the accounts change during a read, it fails with an
 * `ImapCalendarSessionChangedError`.
 */
export type ImapCalendars = Readonly<{
  /** Includes accounts whose provider has no calendar. */
  connectedAccountIds: () => readonly string[]
  accounts: () => Promise<readonly CalendarAccount[]>
  /** The accounts of the last complete read. */
  cachedAccounts: () => readonly CalendarAccount[]
  /** Without `accountIds`, reads all accounts. */
  events: (
    window: ImapCalendarWindow,
    signal?: AbortSignal,
    accountIds?: ReadonlySet<string>,
  ) => Promise<readonly CalendarEvent[]>
}>
