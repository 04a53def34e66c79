// Shows a meeting as later mail has changed it. The backend reads each invitation of an IMAP account by itself, and
// does not know who has sent it. So this device checks whether later mail of the same organiser has moved the meeting
// or called it off.

import { isImapAccountId } from '#shared/mail/account-ids.ts'
import { sameEmail } from '#shared/mail/addresses.ts'
import type { CalendarInvitation, EmailRow } from '#shared/types/email.ts'
import type { MailboxContext } from '../mailbox-context.ts'

type MeetingMail = EmailRow & Readonly<{ calendarInvitation: CalendarInvitation }>

/** Replaces an earlier invitation by the present state of the meeting. */
export const applyLaterMeetingMail = async (mailbox: MailboxContext, email: EmailRow): Promise<EmailRow> => {
  const later = await listLaterMail(mailbox, email)
  const newest = later.at(-1)
  if (!newest) return email
  const { calendarInvitation } = later.findLast(isRequest) ?? email
  if (!calendarInvitation) return email
  const status = isCancellation(newest) ? 'CANCELLED' : calendarInvitation.status
  return { ...email, calendarInvitation: { ...calendarInvitation, status } }
}

/** Returns the message whose invitation is shown in place of the given one's, because an answer is for that. */
export const findPresentInvitation = async (mailbox: MailboxContext, emailId: string): Promise<string> => {
  const email = await mailbox.storage?.getEmail(emailId)
  const later = email ? await listLaterMail(mailbox, email) : []
  return later.findLast(isRequest)?.id ?? emailId
}

const isRequest = ({ calendarInvitation }: MeetingMail): boolean => calendarInvitation.method === 'REQUEST'
const isCancellation = ({ calendarInvitation }: MeetingMail): boolean =>
  calendarInvitation.method === 'CANCEL'

/** Lists later mail about the same meeting, with the newest version last. */
const listLaterMail = async (
  { storage }: MailboxContext,
  email: EmailRow,
): Promise<readonly MeetingMail[]> => {
  const { accountId, from } = email
  if (!storage || !isImapAccountId(accountId) || !isAboutAll(email) || !isRequest(email)) return []
  const mail = await storage.listMeetingMail(accountId, email.calendarInvitation.uid)
  return (
    mail
      .filter(isAboutAll)
      .filter(other => isRequest(other) || isCancellation(other))
      // Only mail of the same sender counts, because any mail can name a meeting.
      .filter(other => sameEmail(other.from, from) && compareVersions(other, email) > 0)
      .sort(compareVersions)
  )
}

/** Compares by number, then by date: many a cancellation has the number of the invitation that it calls off. */
const compareVersions = (one: MeetingMail, other: MeetingMail): number =>
  one.calendarInvitation.sequence - other.calendarInvitation.sequence ||
  Date.parse(one.date) - Date.parse(other.date)

/**
 * Whether the message is about the whole meeting, and not about one date of a series. A series can bring its changed
 * dates along.
 */
const isAboutAll = (email: EmailRow): email is MeetingMail =>
  Boolean(email.calendarInvitation) &&
  (Boolean(email.calendarInvitation?.recurrenceRule) || !/^RECURRENCE-ID/m.test(email.calendarData ?? ''))
