// Lists a conversation without opening one of its messages: from the server, or from the cache alone.

import { imapMemberRefs } from '#main/mail-api/actions/imap-members.ts'
import type { ThreadParams } from '#main/mail-api/reading/read-thread.ts'
import { isImapAccountId } from '#shared/mail/account-ids.ts'
import { canonicalImapRfcThreadId } from '#shared/mail/imap-thread-ids.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { LocalThreadQuery } from '#shared/types/reading.ts'
import { watchFeed } from '../../sync/changes/feed-watch.ts'
import { captureAccountCacheLease } from '../leases.ts'
import type { MailboxContext } from '../mailbox-context.ts'
import { _reassertResurfaceFloors } from './snooze-guards.ts'
import { assignStoredThreads } from './stored-threads.ts'
import { _reconcileThreadMembership, announceMemberFolders, writeThreadMembers } from './thread-writes.ts'
import { resolveThreadView } from './view-folder.ts'

export type ListThreadParams = Omit<ThreadParams, 'memberIds'>

/**
 * Lists the server's members with their bodies. None when the mailbox was closed, or the account removed, meanwhile.
 */
export const listThreadMessages = async (
  mailbox: MailboxContext,
  params: ListThreadParams,
): Promise<readonly EmailRow[]> => {
  const { accountId, threadId } = params
  const isCurrent = captureAccountCacheLease(mailbox, accountId)
  using feed = watchFeed(mailbox.syncManager?.context)
  const read = { accountId, isCurrent, askedAt: Date.now(), feed }
  const memberIds = await _imapThreadMemberIds(mailbox, accountId, threadId)
  const { messages: members, authoritativeRawMembership } = await mailbox.api.getThreadMessages({
    ...params,
    memberIds,
  })
  const messages = await assignStoredThreads(mailbox, accountId, members)
  if (!isCurrent() || messages.length === 0) return []

  try {
    await writeThreadMembers(mailbox, read, messages)
    if (isCurrent()) await _reassertResurfaceFloors(mailbox, accountId, 'thread_messages')
  } catch (error) {
    mailbox.log.warn('Thread cache write failed', { threadId, reason: error })
  }
  if (!isCurrent()) return []
  announceMemberFolders(mailbox, accountId, messages)
  if (authoritativeRawMembership)
    await _reconcileThreadMembership(mailbox, read, threadId, new Set(messages.map(({ id }) => id)))
  return messages
}

/** Lists the cached members, newest first. Only those that were read before have a body. */
export const getLocalThreadMembers = async (
  mailbox: MailboxContext,
  query: LocalThreadQuery,
): Promise<readonly EmailRow[]> => {
  const { accountId, threadId, headersOnly } = query
  const options = { ...resolveThreadView(mailbox, accountId, query), includeBodies: headersOnly !== true }
  return (await mailbox.cache?.getEmailsForThread(accountId, threadId, options)) ?? []
}

/** Returns a cached message, with its folders when it could be worth a notification. */
export const getLocalEmailById = async (
  { cache, storage, log }: MailboxContext,
  emailId: string,
): Promise<EmailRow | null> => {
  const email = (await cache?.getEmail(emailId)) ?? null
  if (!email?.unread || email.isDraft || !storage) return email
  try {
    return { ...email, folders: await storage.getFoldersForEmail(emailId) }
  } catch (error) {
    log.warn('notification folder lookup failed', { reason: error })
    return email
  }
}

/** Lists the members that this device knows. Without them an IMAP server has to search every folder. */
export const _imapThreadMemberIds = async (
  { storage, log }: MailboxContext,
  accountId: string,
  threadId: string,
  anchorId?: string,
): Promise<readonly string[] | undefined> => {
  if (!storage || !isImapAccountId(accountId)) return undefined
  try {
    const ids = await storage.listThreadMemberIds(accountId, canonicalImapRfcThreadId(threadId, accountId))
    return imapMemberRefs(ids, anchorId)
  } catch (error) {
    log.warn('thread member lookup failed; server search will run', { accountId, threadId, reason: error })
    return undefined
  }
}
