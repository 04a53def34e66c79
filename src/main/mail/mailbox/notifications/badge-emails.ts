// Finds the unread mail that an account's notification mode lets through: its number for the application's badge, and
// its list.

import { isCategoryNotificationMode } from '#shared/mail/notification-modes.ts'
import type { EmailRow } from '#shared/types/email.ts'
import { listKnownAccounts } from '../accounts/lookups.ts'
import { _resolveInboxFolderId, findFolderIdByKey } from '../folder-lookups.ts'
import type { MailboxContext } from '../mailbox-context.ts'
import { countInboxUnread } from '../unread/coalesced-count.ts'
import { type BadgeEntry, computeNotificationBadge } from './badge-matches.ts'
import type { BadgeTodo } from './notification-state.ts'
import { getNotificationMode } from './settings.ts'

const PAGE_SIZE = 50

export type NotificationEmail = Readonly<{ emailId: string; subject: string; sender: string }>

export type NotificationPage = Readonly<{ emails: readonly NotificationEmail[]; hasMore: boolean }>

export const countNotificationBadge = async (mailbox: MailboxContext): Promise<number> => {
  const entries = await findBadgeEntries(mailbox)
  const whole = listKnownAccounts(mailbox).filter(({ id }) => {
    const mode = getNotificationMode(mailbox, id)
    return mode !== 'none' && !isCategoryNotificationMode(mode)
  })
  const counts = await Promise.all(whole.map(({ id }) => countInboxUnread(mailbox, id)))
  return [...entries.map(({ emailIds }) => emailIds.length), ...counts].reduce<number>(
    (sum, count) => sum + (count ?? 0),
    0,
  )
}

/** Lists the mail from the cache, newest first. */
export const listNotificationEmails = async (
  mailbox: MailboxContext,
  accountId: string,
  offset: number,
  sinceTs: number,
): Promise<NotificationPage> => {
  const folderId = findFolderIdByKey(mailbox, accountId, 'inbox')
  // A mailbox that is not ready throws, so that the caller cannot mistake it for an empty list.
  if (!mailbox.storage || folderId === null) throw new Error('Mailbox unavailable')
  // The offset is used to slice a list, so NaN, fractions and negative numbers are refused. The
  // time may be a fraction but not infinite.
  if (!Number.isSafeInteger(offset) || offset < 0 || !Number.isFinite(sinceTs) || sinceTs < 0)
    throw new Error('Invalid notification page')
  const mode = getNotificationMode(mailbox, accountId)
  if (mode === 'none') return { emails: [], hasMore: false }
  if (isCategoryNotificationMode(mode)) {
    // The filter on the account leaves at most one entry, and none when nothing matches. In this
    // mode mail from before the end of the last working day is missing too, even if `sinceTs` is
    // earlier.
    const [entry] = await findBadgeEntries(mailbox, { accountId, sinceTs })
    const emailIds = entry?.emailIds ?? []
    // With 120 matches, offset 50 gives the ids 50 to 99 and `hasMore` is true; offset 100 gives
    // the last 20 and false. `hasMore` follows the ids, so a page can hold fewer than 50 emails
    // and still have a successor.
    return {
      emails: await getNotificationBadgeEmails(mailbox, emailIds.slice(offset, offset + PAGE_SIZE)),
      hasMore: offset + PAGE_SIZE < emailIds.length,
    }
  }
  // Here the storage itself filters and pages, so `sinceTs` is the only time limit passed on.
  const page = { offset, limit: PAGE_SIZE, filterUnread: true, sinceTs }
  const { emails, hasMore } = await mailbox.storage.getEmailsForFolder(accountId, folderId, page)
  return { emails: emails.map(toNotificationEmail), hasMore }
}

/**
 * Without a filter it covers all known accounts, as the badge needs.
 */
const findBadgeEntries = (
  mailbox: MailboxContext,
  { accountId, sinceTs }: Readonly<{ accountId?: string; sinceTs?: number }> = {},
): Promise<readonly BadgeEntry[]> =>
  computeNotificationBadge({
    accounts: listKnownAccounts(mailbox).filter(({ id }) => accountId === undefined || id === accountId),
    todos: getNotificationBadgeTodos(mailbox),
    getMode: id => getNotificationMode(mailbox, id),
    findUnread: (...query) => getUnreadNotificationAnchorIds(mailbox, ...query),
    ...(sinceTs !== undefined && { sinceTs }),
  })

const getNotificationBadgeTodos = ({ notificationState }: MailboxContext): readonly BadgeTodo[] =>
  notificationState.badgeTodos()

/** Reads only the rows of these messages, however many the inbox holds. */
const getUnreadNotificationAnchorIds = async (
  mailbox: MailboxContext,
  accountId: string,
  emailIds: readonly string[],
  sinceTs: number,
): Promise<readonly string[]> => {
  const folderId = _resolveInboxFolderId(mailbox, accountId)
  // Without storage nothing counts as unread, and the account then gets no entry.
  return (await mailbox.storage?.getUnreadFolderAnchorIds(accountId, folderId, emailIds, sinceTs)) ?? []
}

const getNotificationBadgeEmails = async (
  { storage }: MailboxContext,
  emailIds: readonly string[],
): Promise<readonly NotificationEmail[]> => {
  const rows = new Map((await storage?.getEmails(emailIds))?.map(email => [email.id, email]))
  // Walks the ids and not the rows, which keeps the order newest first whatever order the storage
  // returns. An id without a row is dropped.
  return emailIds.flatMap(id => rows.get(id) ?? []).map(toNotificationEmail)
}

const toNotificationEmail = ({ id, subject, from }: EmailRow): NotificationEmail => ({
  emailId: id,
  subject,
  sender: from ?? '',
})
