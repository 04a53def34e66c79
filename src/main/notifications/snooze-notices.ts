// Tells the user that snoozed conversations are back in the inbox.

import { getLogger } from '#main/foundation/logger.ts'
import { getLocalThreadMembers } from '#main/mail/mailbox/reading/thread-members.ts'
import type { SyncEvents } from '#main/mail/sync/sync-types.ts'
import { listOf, textOf } from '#shared/outside-values.ts'
import type { EmailRow } from '#shared/types/email.ts'
import { announceMail, type NoticeMailbox, nameSender, readDateMs } from './announce-mail.ts'
import type { NotificationService } from './notification-service.ts'

type SnoozeDueNotice = Readonly<{
  threadId: string
  emailId: string
  from: string
  subject: string
  /** Always the inbox. */
  folderId: string
  /**
   * The date of the described message, by which the newest one in the inbox was chosen.
   */
  dateMs: number
}>

type Collaborators = Readonly<{
  mailbox: Pick<NoticeMailbox, 'context' | 'getInboxFolderId'>
  notificationService: NotificationService
  isMainWindowFocused(): boolean
  /** Returns false once the user has signed out. */
  isCurrent(): boolean
}>

const log = getLogger('main')

/**
 * Looks up the conversations one after another, drops those that have no notice, and leaves it to
 * `announceMail` whether the rest are announced singly or together.
 */
export const announceDueSnoozes = async (
  { mailbox, notificationService, isMainWindowFocused, isCurrent }: Collaborators,
  { accountId, threadIds }: SyncEvents['snoozeResurfaced'],
): Promise<void> => {
  const notices: SnoozeDueNotice[] = []
  // Without an account nothing is looked up, and empty thread ids are skipped.
  for (const threadId of accountId ? threadIds.filter(Boolean) : []) {
    const notice = await findDueNotice(mailbox, accountId, threadId)
    if (notice) notices.push(notice)
  }
  // Asked after the lookups, since the user may have signed out while they ran.
  if (notices.length === 0 || !isCurrent()) return
  // Also asked this late, so that the focus at the time of delivery decides. The suppressed
  // notices are not kept for later.
  if (isMainWindowFocused()) {
    log.info('[MailNotices] snooze_due suppressed reason:window_focused', { count: notices.length })
    return
  }
  const mail = notices.map(({ from, subject, emailId, folderId, dateMs }) => ({
    payload: { from: nameSender(from), subject, emailId, accountId, folderId },
    dateMs,
  }))
  const manner = announceMail(mail, {
    each: payload => notificationService.notifySnoozeDue(payload),
    together: payload => notificationService.notifySnoozeDueCoalesced(payload),
  })
  log.info(`[MailNotices] delivered snooze_due ${manner}`, { count: mail.length, accountId })
}

/**
 * Turns every failure into null, so that one unreadable conversation does not keep the others from
 * being announced.
 */
const findDueNotice = async (
  mailbox: Collaborators['mailbox'],
  accountId: string,
  threadId: string,
): Promise<SnoozeDueNotice | null> => {
  const ids = { accountId, threadId }
  try {
    // Inside the `try`, so an error here also costs only this conversation its notice.
    const folderId = mailbox.getInboxFolderId(accountId)
    const query = { accountId, threadId, folderId, headersOnly: true }
    const members = await getLocalThreadMembers(mailbox.context, query)
    const notice = selectSnoozeDueNotice(threadId, members, folderId)
    if (!notice) log.info('[MailNotices] snooze_due skipped reason:not_in_inbox', ids)
    return notice
  } catch (error) {
    log.warn('[MailNotices] snooze_due thread read failed', { ...ids, reason: error })
    return null
  }
}

/**
 * Describes a conversation by its newest message in the inbox. Null when the user has moved it out of the inbox since.
 */
export const selectSnoozeDueNotice = (
  threadId: string,
  members: readonly EmailRow[],
  inboxFolderId: string,
): SnoozeDueNotice | null => {
  if (!threadId || !inboxFolderId) return null
  // Drafts and messages without an id are left out, as a click could not lead to a received
  // message. Members in other folders do not count, however new they are.
  const [first, ...others] = listOf(members)
    .filter(({ id, isDraft, folders }) => id && !isDraft && folders?.includes(inboxFolderId))
    .map(member => ({ member, dateMs: readDateMs(member.date) }))
  if (!first) return null
  // Only a strictly later date wins, so of equal dates the first in the list stays: with 10, 30
  // and 30 the second message is chosen.
  const { member, dateMs } = others.reduce(
    (best, other) => (other.dateMs > best.dateMs ? other : best),
    first,
  )
  return {
    threadId,
    emailId: member.id,
    from: textOf(member.from),
    subject: textOf(member.subject),
    folderId: inboxFolderId,
    dateMs,
  }
}
