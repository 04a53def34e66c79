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
 * All that the assistant may do to the mail of this device: show at once what the server has been told already. Nothing
 * here changes anything on a mail server.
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

  /** Null for mail that is not in the cache. */
  describeEmail: async (
    emailId: string,
  ): Promise<Readonly<{ accountId: string; folderIds: readonly string[] }> | null> =>
    (await mailbox.cache?.describeEmail(emailId)) ?? null,
})
