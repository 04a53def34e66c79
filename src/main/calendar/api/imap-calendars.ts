import type { CalendarAccount } from '#shared/types/calendar-accounts.ts'
import type { CalendarEvent, CalendarWindow } from '#shared/types/calendar-event.ts'

/** Begins the id of every event that comes out of an IMAP mailbox's calendar. The server knows none of them. */
export const IMAP_CALENDAR_EVENT_PREFIX = 'imap-caldav:'

/** A CalDAV account can be that of a mailbox. Some servers take the whole address, some only what stands before the @. */
export const isLoginOfMailbox = (username: string | null, address: string): boolean => {
  const [whole, name] = [address.toLowerCase(), address.toLowerCase().split('@', 1)[0]]
  return [whole, name].includes((username ?? '').toLowerCase())
}

/** Without `calendarIds`, or with an empty list, of all calendars. */
export type ImapCalendarWindow = CalendarWindow & Readonly<{ calendarIds?: readonly string[] }>

/** The calendars of IMAP mailboxes. Reads that a change of mailboxes overtakes fail with a session-changed error. */
export type ImapCalendars = Readonly<{
  /** Also those whose provider has no calendar. */
  connectedAccountIds: () => readonly string[]
  accounts: () => Promise<readonly CalendarAccount[]>
  /** Those of the last complete read. */
  cachedAccounts: () => readonly CalendarAccount[]
  /** Without `accountIds`, of all of them. */
  events: (
    window: ImapCalendarWindow,
    signal?: AbortSignal,
    accountIds?: ReadonlySet<string>,
  ) => Promise<readonly CalendarEvent[]>
}>
