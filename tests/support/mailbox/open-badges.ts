// Opens a mailbox whose queue commits into the cache, and computes its badges as a window does.

import { ok } from '#local-backend/answers.ts'
import { countInboxUnread } from '#main/mail/mailbox/unread/coalesced-count.ts'
import { listFolderUnreadOverrides } from '#main/mail/mailbox/unread/overrides.ts'
import { refreshUnreadCounts } from '#main/mail/mailbox/unread/refresh-counts.ts'
import { findFolderById } from '#shared/mail/folder-tree.ts'
import { waitFor } from '../wait-for.ts'
import { createImapMailbox, createMailbox } from './open-mailbox.ts'

export const COUNTS_ROUTE = 'GET /api/vu-zodar/mailbox/folders/unread-counts'
export const MARK_ALL_READ_ROUTE = 'POST /api/vu-zodar/mailbox/folder/mark-all-read'

const EMPTY_AND_QUIET = { messagesPerMailbox: 0, longPollOptions: { enabled: false } }

/** Opens the mailbox with the backend's Gmail and Outlook accounts, both empty. */
export const openBadges = async () => addBadges(await createMailbox(EMPTY_AND_QUIET))

/** Does the same with one more account, `accountId`, on Dovecot. */
export const openImapBadges = async () => addBadges(await createImapMailbox(EMPTY_AND_QUIET))

const addBadges = async <Created extends Awaited<ReturnType<typeof createMailbox>>>(created: Created) => {
  const { mailbox, service, backend, stores } = created
  for (const server of created.mail.all) for (const { id } of [...server.messages]) server.remove(id)
  await created.open()

  return {
    ...created,
    refreshCounts: () => refreshUnreadCounts(mailbox, { force: true, fresh: true }),

    /** Makes the backend return these counts to the next request. */
    planCounts: (counts: object, computedAt?: object) =>
      backend.faults.plan(COUNTS_ROUTE, { answer: ok({ counts, computed_at: computedAt }) }),

    /** Syncs folders, and waits for the counts and snoozes that the sync requests. */
    async pull(accountId: string, ...folderIds: readonly string[]): Promise<void> {
      for (const folderId of folderIds)
        await stores().syncManager.updateFolder(accountId, folderId, { force: true })
      await waitFor('the first snoozes', () => mailbox.firstSnoozeReadsInFlight.size === 0)
      await refreshUnreadCounts(mailbox, { force: true, fresh: true })
    },

    async badgeOf(accountId: string, folderId: string): Promise<number | null | undefined> {
      // Repeated, because many commits at once can make the read fail. A window would ask again after each.
      const { overrides } = await waitFor('the overrides', () => listFolderUnreadOverrides(mailbox))
      const override = overrides.find(each => each.accountId === accountId && each.folderId === folderId)
      if (override) return override.unread
      if (folderId === service.getInboxFolderId(accountId)) return countInboxUnread(mailbox, accountId)
      return findFolderById(mailbox.accounts.get(accountId), folderId)?.unreadCount
    },
  }
}
