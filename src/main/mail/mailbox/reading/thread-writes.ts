// Brings the cached conversation in line with the members that the server has just named.

import { isLocalImapDraft } from '#shared/mail/local-imap-rows.ts'
import type { EmailRow } from '#shared/types/email.ts'
import { computeEmailFolders, stampedWithFolders } from '../../sync/cache/email-folders.ts'
import type { FeedWatch } from '../../sync/changes/feed-watch.ts'
import type { MailboxLease } from '../leases.ts'
import type { MailboxContext } from '../mailbox-context.ts'
import { hasFolderHint } from '../read-rules.ts'
import { _emitAccountEmails, _emitEmailRemoved } from '../window-events.ts'
import { FROM_SERVER } from './cached-messages.ts'
import { keepLaterAnswer } from './invitations.ts'
import { _stripInboxHintForSnoozed } from './snooze-guards.ts'

/** A request for a conversation. Must be made before the request leaves. */
export type ServerRead = Readonly<{
  accountId: string
  isCurrent: MailboxLease
  /** Epoch milliseconds of the system's clock, by which the database stamps its rows. */
  askedAt: number
  feed: FeedWatch
}>

/**
 * Applies what the change feed has brought since the request. A message that it has brought whole keeps its folders and
 * marks, and one that it has deleted is left out.
 */
export const updateFromFeedNews = async (
  { storage }: MailboxContext,
  feed: FeedWatch,
  emails: readonly EmailRow[],
): Promise<readonly EmailRow[]> => {
  const broughtIds = emails.filter(email => !feed.revise(email)).map(({ id }) => id)
  const brought = broughtIds.length > 0 ? ((await storage?.getStoredEmails(broughtIds)) ?? []) : []
  const storedById = new Map(brought.map(email => [email.id, email]))
  const deletedIds = new Set(broughtIds.filter(id => !storedById.has(id)))
  return emails.flatMap(email => {
    if (deletedIds.has(email.id)) return []
    const revised = feed.revise(email)
    if (revised) return { ...revised, snippet: revised.snippet ?? email.snippet }
    const { unread, isStarred } = storedById.get(email.id) ?? email
    return { ...email, unread, isStarred, folderId: '', labelIds: undefined, labels: undefined }
  })
}

/** Stores the members. One that names no folder stays where it is. */
export const writeThreadMembers = async (
  mailbox: MailboxContext,
  { accountId, isCurrent, askedAt, feed }: ServerRead,
  members: readonly EmailRow[],
): Promise<void> => {
  const { cache, storage } = mailbox
  if (!cache || !storage) return
  const answered = members
    .map(member => (member.accountId ? member : { ...member, accountId }))
    .map(member => keepLaterAnswer(mailbox, askedAt, member))
  const owned = await updateFromFeedNews(mailbox, feed, answered)
  const pairs = await _stripInboxHintForSnoozed(
    mailbox,
    accountId,
    stampedWithFolders(owned.filter(hasFolderHint)),
  )
  const unfiled = owned.filter(member => !hasFolderHint(member)).map(email => ({ email, folders: [] }))
  const keptIds = new Set(cache.filterRecentlyDeleted(owned).map(({ id }) => id))
  const items = [...pairs, ...unfiled].filter(({ email }) => keptIds.has(email.id))
  if (isCurrent()) await storage.setEmails(items, FROM_SERVER)
}

export const announceMemberFolders = (
  mailbox: MailboxContext,
  accountId: string,
  members: readonly EmailRow[],
): void => {
  for (const folderId of new Set(members.flatMap(computeEmailFolders)))
    _emitAccountEmails(mailbox, accountId, folderId)
}

/**
 * Deletes the cached members that a complete answer lacks. Taking them out of their folders would not do: a
 * conversation is read without looking at folders. Never fails.
 */
export const _reconcileThreadMembership = async (
  mailbox: MailboxContext,
  { accountId, isCurrent, askedAt }: ServerRead,
  threadId: string,
  serverIds: ReadonlySet<string>,
): Promise<void> => {
  const { cache, storage, log } = mailbox
  if (!cache || !storage || serverIds.size === 0) return
  // The answer cannot know of a reply that the sync has brought while it was on its way.
  const isSpurious = (member: EmailRow) =>
    !serverIds.has(member.id) && !isLocalImapDraft(member) && !(Date.parse(member.cachedAt ?? '') > askedAt)
  try {
    const everywhere = { includeTrash: true, includeSpam: true, includeBodies: false }
    const members = await cache.getEmailsForThread(accountId, threadId, everywhere)
    const dropped: EmailRow[] = []
    for (const member of members.filter(isSpurious)) {
      if (!isCurrent()) return
      if ((await storage.deleteEmail(member.id, FROM_SERVER)) === 0) continue
      dropped.push(member)
      _emitEmailRemoved(mailbox, accountId, member.id)
    }
    if (dropped.length === 0) return
    log.info('thread reconcile dropped spurious members', { threadId, count: dropped.length })
    for (const folderId of new Set(dropped.flatMap(({ folders }) => folders ?? [])))
      _emitAccountEmails(mailbox, accountId, folderId)
  } catch (error) {
    log.warn('thread reconcile failed', { threadId, reason: error })
  }
}
