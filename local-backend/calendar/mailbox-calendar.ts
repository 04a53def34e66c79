// The CalDAV calendar that belongs to the sample user's IMAP mailbox.

import { imapAccountIdOf } from '#shared/mail/account-ids.ts'
import type { InvitationFile } from '../mail/invitation-file.ts'
import { MAILBOX_CALENDAR_SERVER, type SampleCalendarServer } from '../sample/calendars/sources.ts'
import { SAMPLE_IMAP_LOGIN } from '../sample/identities.ts'
import type { CalendarContext } from './calendars.ts'
import { changeEvent } from './event-changes.ts'
import { eventRecord } from './event-record.ts'
import { occurrencesWithin } from './occurrences.ts'
import { dateOf, enterMeeting, fieldsWithoutPeople } from './received-mail.ts'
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
  /** The sequence number of each copied meeting, by the id of the copy. */
  const versions = new Map<string, number>()
  const enterCopy = (server: SampleCalendarServer, file: InvitationFile): string => {
    const fields = fieldsWithoutPeople(file.record)
    const { id } = enterMeeting(context, ownerOfServer(server), file, fields, fieldsWithoutPeople)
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
    /**
     * Offers a calendar for a meeting to which the mailbox is invited, because this provider does not add
     * invitations by itself.
     */
    offerMailboxImport: (accountId: string, uid: string) =>
      findCopy(accountId, uid) ? undefined : importTargetOf(accountId),

    /** Copies a meeting into the calendar without its guests. */
    importIntoMailboxCalendar(accountId: string, file: InvitationFile) {
      const server = serverOf(accountId)
      if (!server) return { imported: false, reason: 'no_calendar' }
      if (findCopy(accountId, file.record.uid)) return { imported: false, reason: 'already_on_calendar' }
      const id = enterCopy(server, file)
      return { imported: true, event_id: id, import_target: importTargetOf(accountId) }
    },

    /**
     * Updates a copied meeting after its organiser has changed or cancelled the meeting or one date of it.
     */
    updateMailboxCopy(accountId: string, file: InvitationFile): void {
      const { record, recurrenceId } = file
      const server = serverOf(accountId)
      const copy = findCopy(accountId, record.uid)
      // An older message can arrive after a newer one.
      if (!server || !copy || record.sequence < (versions.get(copy.id) ?? 0)) return
      const isCancelled = record.method === 'CANCEL'
      if (!isCancelled && !recurrenceId) {
        enterCopy(server, file)
        return
      }
      const date = dateOf(context, copy, recurrenceId)
      const changes = isCancelled ? { status: 'cancelled' as const } : fieldsWithoutPeople(record)
      if (date) changeEvent(calendars, date, changes, 'single')
    },

    /** Lists the calendars of an IMAP mailbox. Only the sample one has any. */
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
