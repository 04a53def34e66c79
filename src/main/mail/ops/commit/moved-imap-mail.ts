// Deletes the old id of a moved IMAP message from the cache when its commit could not replace it by the new one.

import { isImapAccountId } from '#shared/mail/account-ids.ts'
import { IMAP_MESSAGE_REF_PREFIX } from '#shared/mail/message-ids.ts'
import { filledText } from '#shared/read-fields.ts'
import { classifyError } from '../dispatch/classify-error.ts'
import { MOVING_OP_TYPES } from '../op-families.ts'
import type { OpsRun } from '../ops-context.ts'
import { type CacheWriter, leasedCache } from './cache-writer.ts'

/**
 * Deletes the old ids of messages that have left their folder. Such an id is still in the cache when the first commit
 * has failed, when the application ended before it or before the server's answer, or when a late answer has brought it
 * back. Other mail of the conversation may have come since, so the server is asked which messages have left. Returns
 * false while it cannot be asked: the row must go on hiding them, or the user would change mail that is no longer
 * there.
 */
export const dropMovedImapMail = async ({ api }: OpsRun, writer: CacheWriter): Promise<boolean> => {
  const { context, cache, op, payload } = writer
  const { sourceFolder, apply } = payload
  const { accountId, emailId } = op
  const isMove = MOVING_OP_TYPES.has(op.opType)
  if (!api || !sourceFolder || !isMove || !isImapAccountId(accountId)) return true
  try {
    const threadId = filledText(apply.threadId) ?? ''
    const members = emailId
      ? [emailId]
      : await cache.listThreadMembersInFolder(accountId, threadId, sourceFolder)
    const folders = await cache.listFolderIdsForEmails(accountId, members)
    const present = members.filter(
      id => id.startsWith(IMAP_MESSAGE_REF_PREFIX) && folders.get(id)?.includes(sourceFolder),
    )
    if (present.length === 0) return true
    const moved = await api.confirmAbsentFromFolder(accountId, sourceFolder, present)
    const drop = async () => {
      for (const id of moved) await leasedCache(writer).hardDeleteEmail(id, accountId)
    }
    await (cache.unreadCorrections?.fenceRawWrite(drop) ?? drop())
    return true
  } catch (error) {
    context.log.warn('dropMovedImapMail failed', { opId: op.id, msg: error })
    return classifyError(error).kind !== 'retry'
  }
}
