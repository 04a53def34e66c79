import type { EmailRow } from '#shared/types/email.ts'
import type { AccountFolder } from '#shared/types/mail-lists.ts'
import type { MailboxContext } from '../mailbox-context.ts'

export type LocalWindowRequest = AccountFolder &
  Readonly<{
    /** Epoch milliseconds. */
    sinceTs: number
    limit: number
    /** Mail that is also filed in one of these folders is left out. */
    excludeFolderIds?: readonly string[]
  }>

/** `capped` is true when the limit has left rows out. */
export type LocalWindow = Readonly<{ emails: readonly EmailRow[]; capped: boolean }>

/** Returns the time by which a message is sorted in its folder's list, in epoch milliseconds. */
export const listTimeOf = ({ listSortTs, date }: EmailRow): number => listSortTs ?? Date.parse(date)

/** Lists a folder's cached mail since a time, newest first. */
export const listLocalWindow = async (
  { storage }: Pick<MailboxContext, 'storage'>,
  { limit, excludeFolderIds = [], ...folder }: LocalWindowRequest,
): Promise<LocalWindow> => {
  if (!storage) return { emails: [], capped: false }
  const emails = await storage.listUnfiledEmails({ ...folder, excludeFolderIds, limit: limit + 1 })
  return { emails: emails.slice(0, limit), capped: emails.length > limit }
}
