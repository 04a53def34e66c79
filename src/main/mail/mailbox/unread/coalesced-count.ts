// Counts for the sidebar what comes from the cache: unread mail in the inbox, and drafts. Every change of mail asks for
// both again.

import type { FolderKey } from '#shared/mail/folders.ts'
import { findFolderIdByKey } from '../folder-lookups.ts'
import type { MailboxContext } from '../mailbox-context.ts'

/** Null when the count is unknown. */
type Count = number | null

type FolderCount = Readonly<{
  name: string
  key: FolderKey
  operation: 'countUnreadInFolder' | 'countDraftsInFolder'
}>

const INBOX_UNREAD: FolderCount = { name: 'countInboxUnread', key: 'inbox', operation: 'countUnreadInFolder' }
const DRAFTS: FolderCount = { name: 'countDraftsInFolder', key: 'drafts', operation: 'countDraftsInFolder' }

export const countInboxUnread = (mailbox: MailboxContext, accountId: string): Promise<Count> =>
  _coalesceCount(mailbox, `inbox:${accountId}`, () => countInFolder(mailbox, accountId, INBOX_UNREAD))

export const countDraftsInFolder = (mailbox: MailboxContext, accountId: string): Promise<Count> =>
  _coalesceCount(mailbox, `drafts:${accountId}`, () => countInFolder(mailbox, accountId, DRAFTS))

/**
 * Runs a count so that a burst of callers costs two scans at most. Nobody shares the scan that is under way: the write
 * that made them ask may stand behind it in the database's queue.
 */
export const _coalesceCount = (
  { countRuns }: Pick<MailboxContext, 'countRuns'>,
  key: string,
  count: () => Promise<Count>,
): Promise<Count> => {
  const start = (): Promise<Count> => {
    const inFlight = count().finally(() => {
      if (!countRuns.get(key)?.followUp) countRuns.delete(key)
    })
    countRuns.set(key, { inFlight })
    return inFlight
  }
  const run = countRuns.get(key)
  if (!run) return start()
  run.followUp ??= run.inFlight.then(start, start)
  return run.followUp
}

const countInFolder = async (
  mailbox: MailboxContext,
  accountId: string,
  { name, key, operation }: FolderCount,
): Promise<Count> => {
  const folderId = findFolderIdByKey(mailbox, accountId, key)
  if (!mailbox.storage || folderId === null) return null
  try {
    return await mailbox.storage[operation](accountId, folderId)
  } catch (error) {
    mailbox.log.warn(`${name} failed`, { accountId, reason: error })
    return null
  }
}
