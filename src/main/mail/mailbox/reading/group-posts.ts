import type { GroupAttachmentParams } from '#shared/mail/attachment-url.ts'
import { GROUP_FOLDER_PREFIX, isGroupFolderId } from '#shared/mail/folder-ids.ts'
import type { MailboxContext } from '../mailbox-context.ts'

/**
 * Finds the post to which a file belongs, because the user's own account does not have the files of groups. Null for
 * every other file.
 */
export const findGroupPost = async (
  { storage }: MailboxContext,
  messageId: string,
  attachmentId: string,
): Promise<GroupAttachmentParams | null> => {
  const email = await storage?.getEmail(messageId)
  const postId = email?.attachments?.find(({ id }) => id === attachmentId)?.postId
  if (!storage || !email?.conversationId || !postId) return null
  const folderId = (await storage.getFoldersForEmail(messageId)).find(id => isGroupFolderId(id))
  if (!folderId) return null
  return { groupId: folderId.slice(GROUP_FOLDER_PREFIX.length), conversationId: email.conversationId, postId }
}
