import { bindContext } from '#shared/bind-context.ts'
import {
  applyLocalReadUpdate,
  applyLocalStarUpdate,
  archiveLocally,
  removeLocalEmail,
  restoreLocalArchiveSnapshot,
} from './mailbox/accounts/local-changes.ts'
import { refreshDraftsFolders } from './mailbox/folder-activity.ts'
import type { MailboxContext } from './mailbox/mailbox-context.ts'

export type DefaultMailControlPlane = ReturnType<typeof createMailControlPlane>

/**
 * What the assistant may do to the mail on this device: show at once what a server has already been told. Nothing here
 * changes mail on a server.
 */
export const createMailControlPlane = (mailbox: MailboxContext) => ({
  ...bindContext(mailbox, {
    archiveLocal: archiveLocally,
    restoreArchiveSnapshot: restoreLocalArchiveSnapshot,
    markReadLocal: applyLocalReadUpdate,
    setMarkLocal: applyLocalStarUpdate,
    refreshDraftsFolders,
  }),

  removeLocal: (emailId: string, accountId: string, folderId?: string | null): Promise<void> =>
    removeLocalEmail(mailbox, { emailId, accountId, folderId, mode: 'delete' }),

  /** Where a message lies. Null when it is not in the cache. */
  describeEmail: async (
    emailId: string,
  ): Promise<Readonly<{ accountId: string; folderIds: readonly string[] }> | null> =>
    (await mailbox.cache?.describeEmail(emailId)) ?? null,
})
