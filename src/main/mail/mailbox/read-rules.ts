// Rules without state that the reads of lists, counts and snoozed mail share.

import { MailApiError } from '#main/mail-api/mail-api-error.ts'
import { listOf } from '#shared/outside-values.ts'
import type { Account, Folder } from '#shared/types/account.ts'
import type { EmailRow, ThreadMetadata } from '#shared/types/email.ts'
import type { ThreadMetadataById } from '#shared/types/mail-lists.ts'

type FolderHints = Readonly<
  Partial<Record<'labelIds' | 'labels' | 'folderId' | 'folder_id' | 'parentFolderId', unknown>>
>

type UnreadCounts = Pick<Account, 'unreadCount' | 'folders'>

/**
 * Joins what the server and the cache know of conversations. The server's list knows nothing of drafts, attachments and
 * replies, so its entry alone would erase them.
 */
export const mergeThreadMetadata = (
  fromServer: ThreadMetadataById | null | undefined,
  fromCache: ThreadMetadataById,
): ThreadMetadataById => {
  const merged = { ...fromServer }
  for (const [threadId, local] of Object.entries(fromCache)) {
    const server = merged[threadId]
    merged[threadId] = server ? mergeThread(server, local) : local
  }
  return merged
}

/** Whether a message of the server says in which folders it lies. */
export const hasFolderHint = (email: FolderHints): boolean =>
  [email.labelIds, email.labels].some(labels => Array.isArray(labels) && labels.length > 0) ||
  Boolean(email.folderId || email.folder_id || email.parentFolderId)

/** Whether any unread count of the account or its folders differs. Folders are compared by position. */
export const unreadCountsChanged = (before: UnreadCounts, after: UnreadCounts): boolean =>
  before.unreadCount !== after.unreadCount ||
  countsDiffer(before.folders?.primary, after.folders?.primary) ||
  countsDiffer(before.folders?.more, after.folders?.more)

export const _outboxMatchesSearch = (
  { subject, snippet, from, to, cc }: Partial<Pick<EmailRow, 'subject' | 'snippet' | 'from' | 'to' | 'cc'>>,
  term: string | null | undefined,
): boolean => {
  const fields = [subject, snippet, from, ...listOf(to), ...listOf(cc)]
  const text = fields
    .filter(field => typeof field === 'string')
    .join('\n')
    .toLowerCase()
  return (term ?? '')
    .toLowerCase()
    .split(/\s+/)
    .every(word => text.includes(word))
}

export const _classifySnoozeReconcileFailure = (
  error: unknown,
): 'unavailable' | 'not_logged_in' | 'network' | 'other' => {
  if (!(error instanceof MailApiError)) return 'other'
  if (error.code === 'snooze_reconcile_unavailable') return 'unavailable'
  if (error.code === 'not_logged_in') return 'not_logged_in'
  return typeof error.httpStatus === 'number' ? 'other' : 'network'
}

const mergeThread = (server: ThreadMetadata, local: ThreadMetadata): ThreadMetadata => ({
  ...server,
  messageCount: Math.max(server.messageCount, local.messageCount),
  unreadCount: Math.max(server.unreadCount, local.unreadCount),
  hasDraft: server.hasDraft || local.hasDraft,
  hasAttachments: server.hasAttachments || local.hasAttachments,
  hasReplied: server.hasReplied || local.hasReplied,
  localMessageCount: local.messageCount,
})

const countsDiffer = (before: readonly Folder[] = [], after: readonly Folder[] = []): boolean =>
  before.length !== after.length ||
  before.some(
    ({ unreadCount, children }, index) =>
      unreadCount !== after[index]?.unreadCount || countsDiffer(children, after[index]?.children),
  )
