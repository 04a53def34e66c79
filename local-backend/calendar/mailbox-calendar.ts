// The calendar that the provider of the sample's IMAP mailbox keeps beside the mail.

import { imapAccountIdOf } from '#shared/mail/account-ids.ts'
import { MAILBOX_CALENDAR_SERVER } from '../sample/calendars/sources.ts'
import { SAMPLE_IMAP_LOGIN } from '../sample/identities.ts'
import type { CalendarContext } from './calendars.ts'
import { eventRecord } from './event-record.ts'
import { occurrencesWithin } from './occurrences.ts'
import { ownerOfServer } from './sources.ts'

const DAY_MS = 86_400_000

export const mailboxCalendar = (context: CalendarContext) => {
  const { calendars } = context
  const serverOf = (accountId: string) =>
    accountId === imapAccountIdOf(SAMPLE_IMAP_LOGIN.address) ? MAILBOX_CALENDAR_SERVER : undefined

  return {
    /** Any other IMAP mailbox has none. */
    listMailboxCalendars(accountId: string) {
      const server = serverOf(accountId)
      if (!server) return []
      return [
        ...calendars
          .listOf(ownerOfServer(server))
          .map(({ id, name, color, isSelected }) => ({ id, name, color, is_visible: isSelected })),
        ...server.taskLists.map(name => ({
          id: `${server.sourceId}/${name.toLowerCase()}`,
          name,
          supports_events: false,
        })),
      ]
    },

    listMailboxEvents(accountId: string, daysPast: number, daysFuture: number) {
      const server = serverOf(accountId)
      if (!server) return []
      const now = Date.now()
      return calendars
        .eventsOf(server.sourceId)
        .flatMap(event => occurrencesWithin(event, now - daysPast * DAY_MS, now + daysFuture * DAY_MS))
        .map(occurrence => eventRecord(context, occurrence))
    },
  }
}
