import { isRecent } from '#main/foundation/clock.ts'
import { isLocalImapDraft, isLocalImapSentCopy } from '#shared/mail/local-imap-rows.ts'
import { isClientTempEmailId } from '#shared/mail/message-ids.ts'
import { RECONCILE_FRESH_CACHE_GRACE_MS } from '../../tuning.ts'
import type { RepairRun } from './repair-run.ts'

/** Whether a cached message stays in its folder although the server's complete list lacks it. */
export const isExemptFromRemoval = async (
  { storage, syncManager, accountId, folderId, sparesDrafts }: RepairRun,
  emailId: string,
): Promise<boolean> => {
  if (isClientTempEmailId(emailId)) return true
  if (await storage.hasPendingDraft(emailId)) return true
  const email = await storage.getEmail(emailId)
  if (!email) return false
  if (isLocalImapSentCopy(email) || isLocalImapDraft(email)) return true
  if (sparesDrafts && email.isDraft) return true

  // A server's lists can lag behind its change feed.
  const cachedAt = Date.parse(email.cachedAt ?? '')
  if (isRecent(cachedAt, syncManager.context.now(), RECONCILE_FRESH_CACHE_GRACE_MS)) return true

  // The user has moved the message out of this folder, and the row has yet to follow.
  const place = { emailId, accountId, folderId }
  if ((await storage.listEmailsTakenElsewhere([place], folderId)).length > 0) return true

  // The user has just moved the message into this folder, and the server's list has yet to follow.
  if ((await storage.listEmailsJustMovedIn(accountId, folderId, [emailId])).length > 0) return true

  // Such a message sorts at the time of its return from a snooze, but the server lists it by its own date.
  const snooze = email.threadId ? await storage.getThreadSnooze(accountId, email.threadId) : null
  return snooze?.state === 'resurfaced'
}
