// Answers what the queue asks about accounts and cached mail. Without a database each answer is empty.

import type { OpsCacheBridge } from '../../ops/cache-bridge.ts'
import { getAccountEmail } from '../accounts/lookups.ts'
import { findFolderIdByKey } from '../folder-lookups.ts'
import { captureAccountCacheLease } from '../leases.ts'
import type { MailboxContext } from '../mailbox-context.ts'

/** A move of a conversation moves all of it. Without this limit, the database stops at a hundred messages. */
export const WHOLE_THREAD = Number.MAX_SAFE_INTEGER

/**
 * Spread over other members by its caller's choice, since `satisfies Partial` checks the
 * signatures without asking for the whole bridge.
 */
export const bridgeReads = (mailbox: MailboxContext) =>
  ({
    captureAccountLease: accountId => captureAccountCacheLease(mailbox, accountId),
    // Takes the leases of the accounts that exist at this moment, and returns one function that
    // checks them later by id. An account that is registered afterwards has no entry in the map,
    // so the answer for it is false.
    captureAccountLeaseSnapshot() {
      const leases = new Map(mailbox.accounts.keys().map(id => [id, captureAccountCacheLease(mailbox, id)]))
      return accountId => leases.get(accountId)?.() ?? false
    },
    resolveAccountEmail: accountId => getAccountEmail(mailbox, accountId),
    resolveWellKnownFolderId: (accountId, key) => findFolderIdByKey(mailbox, accountId, key),

    listThreadActionMemberIds: async (accountId, threadId, folderId, seenUpTo) =>
      (await mailbox.storage?.listThreadActionMemberIds(
        accountId,
        threadId,
        folderId,
        undefined,
        seenUpTo,
      )) ?? [],
    // The default also applies when a caller passes `undefined` as the limit.
    listThreadMembersInFolder: async (accountId, threadId, folderId, limit = WHOLE_THREAD) =>
      (await mailbox.storage?.listThreadMembersInFolder(accountId, threadId, folderId, limit)) ?? [],
    listThreadMemberIds: async (accountId, threadId) =>
      (await mailbox.storage?.listThreadMemberIds(accountId, threadId, { limit: WHOLE_THREAD })) ?? [],
    listShownThreadMembers: async (accountId, threadId, folderId, limit) =>
      (await mailbox.storage?.listShownThreadMembers(accountId, threadId, folderId, limit)) ?? [],
    listFolderIdsForEmails: async (accountId, emailIds) =>
      (await mailbox.storage?.listFolderIdsForEmails(accountId, emailIds)) ?? new Map(),
    async listUnlabelledEmails(emailIds) {
      const stored = (await mailbox.storage?.getStoredEmails(emailIds)) ?? []
      // Mail counts as unlabelled when its list of labels is there and empty. If `labelIds` is
      // missing, the comparison is `undefined === 0`, and the message is left out.
      return stored.filter(({ labelIds }) => labelIds?.length === 0).map(({ id }) => id)
    },

    readMessageId: async emailId => (await mailbox.storage?.getEmail(emailId))?.messageId ?? undefined,

    // A message without news gets `-Infinity`, which is later than no time at all, not even 0.
    // News from exactly `sinceMs` does not count, as the comparison is strict.
    hasFeedNewsSince: (emailId, sinceMs) =>
      (mailbox.syncManager?.context.feedNews.get(emailId) ?? -Infinity) > sinceMs,

    hasSnoozes: async accountId =>
      Boolean((await mailbox.storage?.listThreadSnoozeIds(accountId, 'snoozed'))?.length),
    // The conversation decides when its id is given, and the message is asked about only without
    // one. With neither id the answer is false.
    async isSnoozeHidden(accountId, { threadId, emailId }) {
      const { storage } = mailbox
      if (!storage) return false
      if (threadId) return storage.isThreadSnoozed(accountId, threadId)
      return emailId ? storage.isSnoozedByEmail(accountId, emailId) : false
    },
  }) satisfies Partial<OpsCacheBridge>
