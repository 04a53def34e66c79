import type { EmailRow } from '#shared/types/email.ts'
import type { AccountFolder } from '#shared/types/mail-lists.ts'
import type { MailboxContext } from '../mailbox-context.ts'

export type LocalWindowRequest = AccountFolder &
  Readonly<{
    /** Epoch milliseconds. */
    sinceTs: number
    limit: number
    /** Mail that is also filed in one of these is left out. */
    excludeFolderIds?: readonly string[]
  }>

/** `capped`: the limit has left rows out. */
export type LocalWindow = Readonly<{ emails: readonly EmailRow[]; capped: boolean }>

const PAGE_SIZE = 500

/** Where a message stands in its folder's list, in epoch milliseconds. */
export const listTimeOf = ({ listSortTs, date }: EmailRow): number => listSortTs ?? Date.parse(date)

/** A folder's cached mail since a time, newest first. */
export const listLocalWindow = async (
  { storage }: MailboxContext,
  { accountId, folderId, sinceTs, limit, excludeFolderIds = [] }: LocalWindowRequest,
): Promise<LocalWindow> => {
  const emails: EmailRow[] = []
  if (!storage) return { emails, capped: false }
  for (let offset = 0; ; offset += PAGE_SIZE) {
    const page = await storage.getEmailsForFolder(accountId, folderId, { offset, limit: PAGE_SIZE })
    for (const email of page.emails) {
      if (listTimeOf(email) < sinceTs) return { emails, capped: false }
      if (email.folders?.some(id => excludeFolderIds.includes(id))) continue
      if (emails.length >= limit) return { emails, capped: true }
      emails.push(email)
    }
    if (page.emails.length === 0 || !page.hasMore) return { emails, capped: false }
  }
}
