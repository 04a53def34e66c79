// The calendar that the provider of the sample's IMAP mailbox keeps beside the mail.

import { imapAccountIdOf } from '#shared/mail/account-ids.ts'
import type { InvitationFile } from '../mail/invitation-file.ts'
import { MAILBOX_CALENDAR_SERVER, type SampleCalendarServer } from '../sample/calendars/sources.ts'
import { SAMPLE_IMAP_LOGIN } from '../sample/identities.ts'
import type { CalendarContext } from './calendars.ts'
import { changeEvent } from './event-changes.ts'
import { eventRecord } from './event-record.ts'
import { occurrencesWithin } from './occurrences.ts'
import { dateOf, enterMeeting, withoutPeople } from './received-mail.ts'
import { ownerOfServer } from './sources.ts'

const DAY_MS = 86_400_000

export const mailboxCalendar = (context: CalendarContext) => {
  const { calendars } = context
  const serverOf = (accountId: string) =>
    accountId === imapAccountIdOf(SAMPLE_IMAP_LOGIN.address) ? MAILBOX_CALENDAR_SERVER : undefined

  const findCopy = (accountId: string, uid: string | null) => {
    const server = serverOf(accountId)
    return server && calendars.findMeeting(server.sourceId, uid ?? '')
  }
  /** By the ids of the copies. */
  const versions = new Map<string, number>()
  const enterCopy = (server: SampleCalendarServer, file: InvitationFile): string => {
    const fields = withoutPeople(file.record)
    const { id } = enterMeeting(context, ownerOfServer(server), file, fields, withoutPeople)
    versions.set(id, file.record.sequence)
    return id
  }

  const importTargetOf = (accountId: string) => {
    const server = serverOf(accountId)
    const calendar = server && calendars.listOf(ownerOfServer(server))[0]
    return (
      calendar && {
        platform: 'caldav',
        account_email: SAMPLE_IMAP_LOGIN.address,
        calendar_id: calendar.id,
        label: calendar.name,
      }
    )
  }

  return {
    /** Where a meeting can be entered to which the mailbox is invited: its provider does not do that by itself. */
    offerMailboxImport: (accountId: string, uid: string) =>
      findCopy(accountId, uid) ? undefined : importTargetOf(accountId),

    /** A copy without guests. */
    importIntoMailboxCalendar(accountId: string, file: InvitationFile) {
      const server = serverOf(accountId)
      if (!server) return { imported: false, reason: 'no_calendar' }
      if (findCopy(accountId, file.record.uid)) return { imported: false, reason: 'already_on_calendar' }
      const id = enterCopy(server, file)
      return { imported: true, event_id: id, import_target: importTargetOf(accountId) }
    },

    /** For a meeting that was entered: its organiser has changed it or called it off, or one date of it. */
    updateMailboxCopy(accountId: string, file: InvitationFile): void {
      const { record, recurrenceId } = file
      const server = serverOf(accountId)
      const copy = findCopy(accountId, record.uid)
      // Mail can overtake other mail.
      if (!server || !copy || record.sequence < (versions.get(copy.id) ?? 0)) return
      const isCancelled = record.method === 'CANCEL'
      if (!isCancelled && !recurrenceId) {
        enterCopy(server, file)
        return
      }
      const date = dateOf(context, copy, recurrenceId)
      const changes = isCancelled ? { status: 'cancelled' as const } : withoutPeople(record)
      if (date) changeEvent(calendars, date, changes, 'single')
    },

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
