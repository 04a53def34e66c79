// Fetches snoozed conversations that are not in the cache. A device keeps only the newest mail of an inbox, and so may
// lack a conversation that was put off long ago, or on another device. Nobody could find it under Snoozed then, and it
// would not return.

import { isRecent } from '#main/foundation/clock.ts'
import { isImapAccountId } from '#shared/mail/account-ids.ts'
import { noteProviderBackoff } from '../../sync/run-failures.ts'
import { requireAccountEmail } from '../accounts/lookups.ts'
import { _resolveSentItemsFolderId } from '../folder-lookups.ts'
import { captureAccountCacheLease } from '../leases.ts'
import type { MailboxContext } from '../mailbox-context.ts'
import { listThreadMessages } from '../reading/thread-members.ts'

/**
 * Wait before the second request for a conversation; it doubles each time. The provider may no longer have the
 * conversation, while the server still has its snooze.
 */
const ASK_AGAIN_MS = 10 * 60_000

/** Must be called after the change feed has brought the snoozes. That of an IMAP account brings none. Never fails. */
export const fetchAbsentSnoozes = async (mailbox: MailboxContext, accountId: string): Promise<void> => {
  const { storage, rateLimitGate, now, log, absentSnoozesAsked: asked } = mailbox
  if (!storage || isImapAccountId(accountId)) return
  const isCurrent = captureAccountCacheLease(mailbox, accountId)
  try {
    const sentId = _resolveSentItemsFolderId(mailbox, accountId)
    for (const threadId of await storage.listAbsentSnoozes(accountId, sentId)) {
      if (!isCurrent() || rateLimitGate.isThrottled(accountId)) return
      const last = asked.get(threadId)
      if (last && isRecent(last.atMs, now(), last.waitMs)) continue
      asked.set(threadId, { atMs: now(), waitMs: last ? 2 * last.waitMs : ASK_AGAIN_MS })
      await fetchThread(mailbox, accountId, threadId)
    }
  } catch (error) {
    log.warn('absent snoozes not listed', { accountId, reason: error })
  }
}

const fetchThread = async (mailbox: MailboxContext, accountId: string, threadId: string): Promise<void> => {
  try {
    const accountEmail = requireAccountEmail(mailbox, accountId)
    await listThreadMessages(mailbox, { threadId, accountId, accountEmail })
  } catch (error) {
    if (mailbox.syncManager) noteProviderBackoff(mailbox.syncManager.context, accountId, error)
    mailbox.log.warn('snoozed thread not fetched', { accountId, threadId, reason: error })
  }
}
