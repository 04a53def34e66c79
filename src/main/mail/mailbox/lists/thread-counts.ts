// Counts for the badges of a list's rows, which speak for whole conversations, in whatever folders their cached
// messages lie.

import type { EmailRow } from '#shared/types/email.ts'
import type { ThreadMetadataById } from '#shared/types/mail-lists.ts'
import type { SqliteStorageProxy } from '../../database/store-proxies.ts'
import { buildOwnIdentitySet, hasRepliedInThread } from '../../sync/own-identity.ts'
import type { MailboxContext } from '../mailbox-context.ts'
import { resolveThreadView } from '../reading/view-folder.ts'

type ListedEmail = Pick<EmailRow, 'accountId' | 'threadId'>

/**
 * Counts the conversations of these rows. `viewFolderId` may also be a folder key. Trash and spam count only in a list
 * of one of them.
 */
export const _buildThreadCounts = async (
  mailbox: MailboxContext,
  accountId: string,
  emails: readonly ListedEmail[],
  viewFolderId?: string,
): Promise<ThreadMetadataById> => {
  const threadIds = [...new Set(emails.flatMap(({ threadId }) => threadId || []))]
  if (!mailbox.storage || threadIds.length === 0) return {}
  const view = resolveThreadView(mailbox, accountId, viewFolderId ? { folderId: viewFolderId } : {})
  return toThreadMetadata(
    mailbox,
    accountId,
    await mailbox.storage.getThreadCounts(accountId, threadIds, view),
  )
}

export const toThreadMetadata = (
  { accounts }: Pick<MailboxContext, 'accounts'>,
  accountId: string,
  counts: Awaited<ReturnType<SqliteStorageProxy['getThreadCounts']>>,
): ThreadMetadataById => {
  const ownIdentities = buildOwnIdentitySet(accounts.get(accountId))
  return Object.fromEntries(
    [...counts].map(([threadId, { replyMembers, ...badges }]) => [
      threadId,
      {
        threadId,
        accountId,
        ...badges,
        localMessageCount: badges.messageCount,
        hasReplied: hasRepliedInThread(replyMembers, ownIdentities),
      },
    ]),
  )
}

export const _buildAggregateThreadCounts = async (
  mailbox: MailboxContext,
  emails: readonly ListedEmail[],
  folderKey: string,
): Promise<ThreadMetadataById> => {
  const byAccount = [...Map.groupBy(emails, ({ accountId }) => accountId)].filter(([accountId]) => accountId)
  const counts = await Promise.all(
    byAccount.map(([accountId, rows]) => _buildThreadCounts(mailbox, accountId, rows, folderKey)),
  )
  return Object.assign({}, ...counts)
}
