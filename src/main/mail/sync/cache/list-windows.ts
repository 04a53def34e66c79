// Writes pages of a folder's three lists: all mail, unread, flagged. They share the messages and keep their cursors
// apart, because a filtered page has gaps for every other list. A write stops quietly once its account is removed.

import type { CacheContext, WrittenEmail } from './cache-context.ts'
import { stampedWithFolders } from './email-folders.ts'

type Page = readonly WrittenEmail[]
type CursorWrite = 'saveFolderCursor' | 'saveUnreadFolderCursor' | 'saveFlaggedFolderCursor'

export const listWindows = ({ storage, leases, recentDeletions, now }: CacheContext) => {
  const stampFetchTime = () => ({ lastFetchedAt: new Date(now()).toISOString() })

  // Fills in the given account only where an email names none, so an `accountId` of '' is replaced
  // and a set one stays. `assignAccount` overwrites it in either case. Both first leave out
  // messages that were just deleted.
  const keepOwnAccount = (accountId: string, emails: Page): Page =>
    recentDeletions.filter(emails).map(email => ({ ...email, accountId: email.accountId || accountId }))

  const assignAccount = (accountId: string, emails: Page): Page =>
    recentDeletions.filter(emails).map(email => ({ ...email, accountId }))

  const writePage = async (
    saveCursor: CursorWrite,
    accountId: string,
    folderId: string,
    page: Page,
    cursor: Readonly<{ hasMore?: boolean }> = {},
  ): Promise<void> => {
    // Taken before the first write and asked again before the second, so an account that is
    // removed while its messages are being stored gets no cursor afterwards.
    const lease = leases.captureAccountLease(accountId)
    if (lease()) await storage.setEmails(stampedWithFolders(page))
    // Comes after the messages, so that a failure to store them rejects before the cursor is
    // touched.
    if (lease()) await storage[saveCursor](accountId, folderId, { ...cursor, ...stampFetchTime() })
  }

  const createViewWriter =
    (saveCursor: CursorWrite, preparePage: typeof assignAccount) =>
    (accountId: string, folderId: string, emails: Page, hasMore: boolean): Promise<void> =>
      writePage(saveCursor, accountId, folderId, preparePage(accountId, emails), { hasMore })

  return {
    // Unlike prepending and appending, this also goes through with an empty page, so the fetch
    // time is saved for a folder without mail.
    setEmailListWithPersist: (accountId: string, folderId: string, emails: Page): Promise<void> =>
      writePage('saveFolderCursor', accountId, folderId, keepOwnAccount(accountId, emails)),

    async prependEmails(accountId: string, folderId: string, emails: Page): Promise<void> {
      const page = assignAccount(accountId, emails)
      if (page.length > 0) await writePage('saveFolderCursor', accountId, folderId, page)
    },

    async appendEmails(accountId: string, folderId: string, emails: Page, hasMore = false): Promise<void> {
      const page = assignAccount(accountId, emails)
      // An omitted `hasMore` is saved as false, whereas prepending passes none at all.
      if (page.length > 0) await writePage('saveFolderCursor', accountId, folderId, page, { hasMore })
    },

    setUnreadEmailListWithPersist: createViewWriter('saveUnreadFolderCursor', keepOwnAccount),
    appendUnreadEmails: createViewWriter('saveUnreadFolderCursor', assignAccount),
    setFlaggedEmailListWithPersist: createViewWriter('saveFlaggedFolderCursor', keepOwnAccount),
    appendFlaggedEmails: createViewWriter('saveFlaggedFolderCursor', assignAccount),

    /** Files new mail under the folders that it names. Returns how many messages went into each. */
    async distributeNewEmails(accountId: string, emails: Page): Promise<ReadonlyMap<string, number>> {
      const lease = leases.captureAccountLease(accountId)
      const items = stampedWithFolders(assignAccount(accountId, emails))
      const counts = new Map<string, number>()
      if (items.length === 0 || !lease()) return counts
      // A message counts once for each of its folders: one in INBOX and Work and one in INBOX
      // alone give INBOX 2 and Work 1.
      for (const folderId of items.flatMap(({ folders }) => folders)) {
        counts.set(folderId, (counts.get(folderId) ?? 0) + 1)
      }
      await storage.setEmails(items)
      for (const folderId of counts.keys()) {
        // Each cursor write is awaited, and the account may go in the meantime. The empty map then
        // reports no new mail, even if some cursors were already saved.
        if (!lease()) return new Map()
        await storage.saveFolderCursor(accountId, folderId, stampFetchTime())
      }
      return counts
    },
  }
}
