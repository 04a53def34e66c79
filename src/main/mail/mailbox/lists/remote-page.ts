// Lists one page of a folder from its server. The page is stored with the cursor of its list, then corrected by what
// only this device knows.

import type { EmailListPage } from '#main/mail-api/lists/email-list-page.ts'
import { isOutlookAccountId } from '#shared/mail/account-ids.ts'
import { isGroupFolderId } from '#shared/mail/folder-ids.ts'
import { isSnoozeEnabledSync } from '#shared/mail/snooze.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { ListPage, RemoteListRequest } from '#shared/types/mail-lists.ts'
import { computeEmailFolders } from '../../sync/cache/email-folders.ts'
import { stampDrafts, watchFeed } from '../../sync/changes/feed-watch.ts'
import { findPageFloorMs } from '../../sync/pull/page-loop.ts'
import { _clearMessageGoneFor } from '../../sync/sync-accounts.ts'
import { _resolveGroupDisplayName } from '../accounts/identity.ts'
import { _resolveCanonicalFolderId } from '../folder-ids.ts'
import { _isOutboxFolder, _resolveInboxFolderId } from '../folder-lookups.ts'
import { captureAccountCacheLease, type MailboxLease } from '../leases.ts'
import type { MailboxContext } from '../mailbox-context.ts'
import { mergeThreadMetadata } from '../read-rules.ts'
import {
  _reassertResurfaceFloors,
  _stampResurfaceListSortTs,
  reassertSnoozeHides,
} from '../reading/snooze-guards.ts'
import { assignStoredThreads } from '../reading/stored-threads.ts'
import { extendLadderToCache } from '../start-repair.ts'
import { _emitAccountEmails } from '../window-events.ts'
import { listOutboxEmails } from './outbox.ts'
import { _buildThreadCounts } from './thread-counts.ts'

/**
 * A page as the server gave it. Its rows are not completed, so that a missing preview does not erase the cached one.
 */
type FetchedPage = EmailListPage &
  Readonly<{
    /** The id by which the server was asked. */
    folderId: string | undefined
    oldestMs: number | null
  }>

const FILTERED_VIEWS = {
  unread: {
    first: 'setUnreadEmailListWithPersist',
    further: 'appendUnreadEmails',
    pullDown: 'pullDownUnreadSyncedOldestDate',
  },
  flagged: {
    first: 'setFlaggedEmailListWithPersist',
    further: 'appendFlaggedEmails',
    pullDown: 'pullDownFlaggedSyncedOldestDate',
  },
} as const

export const listFromRemote = async (
  mailbox: MailboxContext,
  request: RemoteListRequest,
): Promise<ListPage> => {
  const { accountId, folderId, filterAttachments = null } = request
  if (_isOutboxFolder(mailbox, accountId, folderId)) {
    const emails = await listOutboxEmails(mailbox, accountId, { filterAttachments })
    return { emails, total: emails.length, hasMore: false, syncToken: null, pageToken: null }
  }

  const isCurrent = captureAccountCacheLease(mailbox, accountId)
  using feed = watchFeed(mailbox.syncManager?.context)
  const askedAt = mailbox.now()
  const listed = await fetchPage(mailbox, request)
  const emailsNow = stampDrafts(listed.emails, askedAt).flatMap(email => feed.revise(email) ?? [])
  const fetched = { ...listed, emails: emailsNow }
  if (isCurrent()) await storePage(mailbox, request, fetched, isCurrent)
  const { total, syncToken } = fetched
  if (!isCurrent()) return { emails: [], total, hasMore: false, syncToken, pageToken: null }

  const listedEmails = await assignStoredThreads(mailbox, accountId, fetched.emails)
  let page = toListPage({ ...fetched, emails: listedEmails })
  const inboxId = _resolveInboxFolderId(mailbox, accountId)
  if ((fetched.folderId ?? inboxId) === inboxId) page = await applySnoozes(mailbox, accountId, inboxId, page)
  // A message of another Gmail label brings its other labels along, which may include the inbox.
  else if (page.emails.flatMap(computeEmailFolders).includes(inboxId)) {
    await reassertSnoozeHides(mailbox, accountId)
    await _reassertResurfaceFloors(mailbox, accountId, 'list_from_remote')
  }
  const emails =
    filterAttachments === null
      ? page.emails
      : await filterByAttachments(mailbox, page.emails, filterAttachments)
  const threads = await _buildThreadCounts(mailbox, accountId, emails, folderId)
  if (isCurrent() && (emails.length > 0 || fetched.oldestMs !== null))
    _emitAccountEmails(mailbox, accountId, folderId ?? null)
  return { ...page, emails, threads: mergeThreadMetadata(page.threads, threads) }
}

const fetchPage = async (mailbox: MailboxContext, request: RemoteListRequest): Promise<FetchedPage> => {
  const { accountId, limit, includeBody, pageToken, beforeDate } = request
  const { filterUnread: unread, filterFlagged: flagged } = request
  const outlookId = resolveOutlookFolderId(mailbox, request)
  const folderId = outlookId ?? request.folderId
  const page = await mailbox.api.listEmails({
    accountId,
    folderId,
    limit,
    includeBody,
    pageToken,
    beforeDate,
    fillsGaps: true,
    groupDisplayName: _resolveGroupDisplayName(mailbox, accountId, folderId ?? '') || undefined,
    filters: unread || flagged ? { ...(unread && { unread }), ...(flagged && { flagged }) } : undefined,
  })
  const emails = page.emails.filter(email => !outlookId || !email.folderId || email.folderId === outlookId)
  if (emails.length < page.emails.length) {
    mailbox.log.warn('listFromRemote drop mismatched folder rows', {
      accountId,
      requestFolder: outlookId,
      dropped: page.emails.length - emails.length,
      kept: emails.length,
      filterUnread: unread ? 'yes' : 'no',
      filterFlagged: flagged ? 'yes' : 'no',
    })
  }
  // Gmail's archived mail may have no label at all.
  const filed = emails.map(email =>
    folderId && computeEmailFolders(email).length === 0 ? { ...email, folderId } : email,
  )
  return { ...page, emails: filed, folderId, oldestMs: findPageFloorMs(page) }
}

/** Returns the provider's id of an Outlook folder. Null for another provider, and for the folder of a group. */
const resolveOutlookFolderId = (
  mailbox: MailboxContext,
  { accountId, folderId }: RemoteListRequest,
): string | null => {
  if (!isOutlookAccountId(accountId) || isGroupFolderId(folderId)) return null
  const requestedId = folderId ?? 'INBOX'
  const canonicalId = _resolveCanonicalFolderId(mailbox, accountId, requestedId)
  if (canonicalId) return canonicalId
  throw new Error(
    `listFromRemote: unresolved Outlook folder_id ${requestedId} for ${accountId} — folder snapshot not ready`,
  )
}

const storePage = async (
  mailbox: MailboxContext,
  { accountId, folderId = 'INBOX', pageToken, filterUnread, filterFlagged }: RemoteListRequest,
  page: FetchedPage,
  isCurrent: MailboxLease,
): Promise<void> => {
  const { cache, storage } = mailbox
  const { emails, hasMore, oldestMs } = page
  if (!cache || !storage) return
  _clearMessageGoneFor(accountId, emails)
  // The oldest message of an IMAP folder may have come with any page, and must show when the list has ended.
  const readFloorMs = () =>
    page.uidvalidity !== undefined && !hasMore
      ? storage.getFolderCoverageOldest(accountId, folderId)
      : oldestMs
  // A page with both filters has gaps for each of the three lists, so it moves no cursor.
  if (filterUnread && filterFlagged) return cache.setEmailListWithPersist(accountId, folderId, emails)

  if (filterUnread || filterFlagged) {
    const { first, further, pullDown } = FILTERED_VIEWS[filterFlagged ? 'flagged' : 'unread']
    await cache[pageToken ? further : first](accountId, folderId, emails, hasMore)
    const floorMs = await readFloorMs()
    if (isCurrent()) await storage[pullDown](accountId, folderId, floorMs)
    return
  }

  // Appending writes nothing for an empty page, which must end the list all the same.
  if (pageToken && emails.length > 0) await cache.appendEmails(accountId, folderId, emails, hasMore)
  else {
    await cache.setEmailListWithPersist(accountId, folderId, emails)
    if (isCurrent()) await cache.setHasMore(accountId, folderId, hasMore)
  }
  const moveFloor = async () => {
    const floorMs = await readFloorMs()
    if (isCurrent()) await storage.pullDownSyncedOldestDate(accountId, folderId, floorMs)
    if (isCurrent() && emails.some(({ isDraft }) => isDraft))
      await storage.lowerFloorToDrafts(accountId, folderId)
  }
  await Promise.all([extendLadderToCache(mailbox, accountId, folderId, isCurrent), moveFloor()])
}

const toListPage = ({
  emails,
  total,
  hasMore,
  syncToken,
  pageToken,
  threads = {},
}: FetchedPage): ListPage => ({
  emails: emails.map(email => ({ ...email, snippet: email.snippet ?? '' })),
  total,
  hasMore,
  syncToken,
  pageToken,
  threads,
})

/**
 * Puts the snoozes into effect again. The server knows nothing of them: its page has just put hidden and returned
 * conversations back at their dates.
 */
const applySnoozes = async (
  mailbox: MailboxContext,
  accountId: string,
  inboxId: string,
  page: ListPage,
): Promise<ListPage> => {
  const { log } = mailbox
  const where = { accountId, folderId: inboxId }
  // Sent together: the database answers in this order, and waiting for each answer would take longer than getting it.
  const [hiddenIds, , emails] = await Promise.all([
    hideSnoozedThreads(mailbox, accountId, inboxId).catch(error => {
      log.warn('listFromRemote snooze hide reassert failed', { ...where, reason: error })
      return []
    }),
    _reassertResurfaceFloors(mailbox, accountId, 'list_from_remote'),
    _stampResurfaceListSortTs(mailbox, accountId, page.emails),
  ])
  const hidden = new Set<string | null>(hiddenIds)
  const shown = emails.filter(({ threadId }) => !hidden.has(threadId))
  const dropped = page.emails.length - shown.length
  if (dropped > 0)
    log.info('listFromRemote snooze hide reasserted', { ...where, threads: hidden.size, dropped })
  return {
    ...page,
    emails: shown,
    threads: Object.fromEntries(Object.entries(page.threads ?? {}).filter(([id]) => !hidden.has(id))),
  }
}

/** Returns all snoozed conversations, not only those that it has hidden: a sync may have hidden them a moment ago. */
const hideSnoozedThreads = async (
  { storage }: MailboxContext,
  accountId: string,
  inboxId: string,
): Promise<readonly string[]> => {
  if (!storage || !isSnoozeEnabledSync()) return []
  const [, snoozed] = await Promise.all([
    storage.reapplySnoozeHides(accountId, inboxId),
    storage.listThreadSnoozeIds(accountId, 'snoozed'),
  ])
  return snoozed
}

/** Filters by the cached flag, because a server's list does not always tell of attachments. */
const filterByAttachments = async (
  { storage }: MailboxContext,
  emails: readonly EmailRow[],
  hasAttachments: boolean,
): Promise<readonly EmailRow[]> => {
  const cached = (await storage?.getEmails(emails.map(({ id }) => id))) ?? emails
  const matchingIds = new Set(
    cached.filter(email => Boolean(email.hasAttachments) === hasAttachments).map(({ id }) => id),
  )
  return emails.filter(({ id }) => matchingIds.has(id)).map(email => ({ ...email, hasAttachments }))
}
