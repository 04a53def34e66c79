import type { FolderContext } from '#shared/types/reading.ts'
import type { MailboxContext } from '../mailbox-context.ts'

/**
 * Finds an IMAP message by the id that it had before the user moved it, which the agent, a to-do or a notice may still
 * use. The folder that comes with such an id is the one that the message has left, so it is dropped.
 */
export const followMove = <Query extends FolderContext & Readonly<{ emailId: string }>>(
  { opsService }: Pick<MailboxContext, 'opsService'>,
  query: Query,
): Query => {
  const emailId = opsService?.movedIds.resolve(query.emailId) ?? query.emailId
  if (emailId === query.emailId) return query
  return { ...query, emailId, folderId: undefined, folderWellKnownName: undefined }
}
