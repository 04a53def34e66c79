import type { FolderContext } from '#shared/types/reading.ts'
import type { MailboxContext } from '../mailbox-context.ts'

/**
 * Finds an IMAP message for whoever names it as it was before the user moved it: the agent, a to-do or a notice. The
 * folder that is named is then the one that the message has left, so it is dropped.
 */
export const followMove = <Query extends FolderContext & Readonly<{ emailId: string }>>(
  { opsService }: Pick<MailboxContext, 'opsService'>,
  query: Query,
): Query => {
  const emailId = opsService?.movedIds.resolve(query.emailId) ?? query.emailId
  if (emailId === query.emailId) return query
  return { ...query, emailId, folderId: undefined, folderWellKnownName: undefined }
}
