import type { MailService } from '#main/mail/mailbox/mail-service.ts'
import { stripDirectionMarks } from '#shared/mail/direction-marks.ts'
import { displayNameOf } from '#shared/mail/recipients.ts'
import { textOf } from '#shared/outside-values.ts'
import type { MailboxNotifications } from '#shared/types/notifications.ts'
import type { CoalescedNoticePayload, NewMailPayload } from './notification-service.ts'

export type NoticeMailbox = MailboxNotifications &
  Pick<
    MailService,
    | 'context'
    | 'syncManager'
    | 'getAccountEmail'
    | 'getAccountSelfEmails'
    | 'getInboxFolderId'
    | 'listActiveFolderReadOps'
  >

/** `dateMs` is 0 when the message has no readable date. */
export type AnnouncedMail = Readonly<{ payload: NewMailPayload; dateMs: number }>

/** From this number on, new messages get one common notice. */
export const COALESCE_THRESHOLD = 4

/**
 * Announces each message by itself, or all of them together when there are many. Returns which of the two, for the log.
 */
export const announceMail = (
  mail: readonly AnnouncedMail[],
  notify: Readonly<{
    each(payload: NewMailPayload): void
    together(payload: CoalescedNoticePayload): void
  }>,
): 'single' | 'coalesced' => {
  if (mail.length < COALESCE_THRESHOLD) {
    for (const { payload } of mail) notify.each(payload)
    return 'single'
  }
  const newest = mail.reduce((best, other) => (other.dateMs > best.dateMs ? other : best))
  const { from: primaryFrom, subject: primarySubject, ...target } = newest.payload
  notify.together({ ...target, primaryFrom, primarySubject, count: mail.length })
  return 'coalesced'
}

/** The sender's name as a notice shows it. */
export const nameSender = (from: string | null | undefined): string =>
  stripDirectionMarks(displayNameOf(from) || textOf(from))

export const readDateMs = (date: string): number => Date.parse(date) || 0
