// Gives the queue access to the cache. The bridge has no state of its own.

import type { OpsCacheBridge } from '../../ops/cache-bridge.ts'
import type { MailboxContext } from '../mailbox-context.ts'
import { _buildUnreadCorrectionHooks } from '../unread/commit-hooks.ts'
import { followAcceptedFolderRead } from '../unread/count-polls.ts'
import { _repairFolderReadOnFuse } from '../unread/folder-read-repair.ts'
import { draftMembers } from './draft-members.ts'
import { messageWrites } from './message-writes.ts'
import { bridgeReads } from './reads.ts'
import { sendMembers } from './send-members.ts'

/**
 * Members are spread in order, so if two groups had the same name, the later one would win.
 */
export const _buildOpsCacheBridge = (mailbox: MailboxContext): OpsCacheBridge => ({
  unreadCorrections: _buildUnreadCorrectionHooks(mailbox),
  ...bridgeReads(mailbox),
  ...messageWrites(mailbox),
  ...folderReadMembers(mailbox),
  ...draftMembers(mailbox),
  ...sendMembers(mailbox),
  // The handler is looked up at each call, so one that is set after the bridge was built is still
  // reached; without one, nothing happens.
  onTodoChangeRefused: (...change) => mailbox.onTodoChangeRefused?.(...change),
})

/**
 * Because satisfies keeps the exact type, the compiler can still tell in the builder above whether
 * the bridge lacks a member.
 */
const folderReadMembers = (mailbox: MailboxContext) =>
  ({
    // Without a database the count is 0, so callers get a number either way.
    countFolderReadResidual: async (accountId, folderId) =>
      (await mailbox.storage?.countFolderReadResidual(accountId, folderId)) ?? 0,
    repairFolderReadOnFuse: (accountId, folderId) => _repairFolderReadOnFuse(mailbox, accountId, folderId),
    onFolderReadConfirmed: () => followAcceptedFolderRead(mailbox),
  }) satisfies Partial<OpsCacheBridge>
