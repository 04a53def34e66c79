import {
  type ArchiveSnapshot,
  applyLocalReadUpdate,
  applyLocalStarUpdate,
  archiveLocally,
  removeLocalEmail,
  restoreLocalArchiveSnapshot,
} from './mailbox/accounts/local-changes.ts'
import { refreshDraftsFolders } from './mailbox/folder-activity.ts'
import type { MailboxContext } from './mailbox/mailbox-context.ts'

/**
 * All that the assistant may do to the mail of this device: show at once what the server has been told already. Nothing
 * here changes anything on a mail server.
 */
export class DefaultMailControlPlane {
  readonly #mailbox: MailboxContext

  constructor(mailbox: MailboxContext) {
    this.#mailbox = mailbox
  }

  /** Null when the message has not left the folder. */
  archiveLocal(emailId: string, accountId: string, sourceFolderId: string): Promise<ArchiveSnapshot | null> {
    return archiveLocally(this.#mailbox, emailId, accountId, sourceFolderId)
  }

  restoreArchiveSnapshot(snapshot: ArchiveSnapshot): Promise<void> {
    return restoreLocalArchiveSnapshot(this.#mailbox, snapshot)
  }

  removeLocal(emailId: string, accountId: string, folderId?: string | null): Promise<void> {
    return removeLocalEmail(this.#mailbox, { emailId, accountId, folderId, mode: 'delete' })
  }

  markReadLocal(emailId: string, accountId: string, isRead: boolean): Promise<void> {
    return applyLocalReadUpdate(this.#mailbox, emailId, accountId, isRead)
  }

  setMarkLocal(emailId: string, accountId: string, isStarred: boolean): Promise<void> {
    return applyLocalStarUpdate(this.#mailbox, emailId, accountId, isStarred)
  }

  /** Null for mail that is not in the cache. */
  async describeEmail(
    emailId: string,
  ): Promise<Readonly<{ accountId: string; folderIds: readonly string[] }> | null> {
    return (await this.#mailbox.cache?.describeEmail(emailId)) ?? null
  }

  refreshDraftsFolders(): Promise<void> {
    return refreshDraftsFolders(this.#mailbox)
  }
}
