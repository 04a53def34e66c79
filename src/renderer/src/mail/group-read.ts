// A message of a group mailbox, and its files, are read from the group and not from the user's own mailbox.

import type { GroupAttachmentParams } from '#shared/mail/attachment-url.ts'
import { GROUP_FOLDER_PREFIX, isGroupFolderId } from '#shared/mail/folder-ids.ts'
import type { EmailAttachment, EmailRow } from '#shared/types/email.ts'
import type { MailFacade } from './mail-facade.ts'

export type GroupReadParams = Readonly<{
  groupId: string
  conversationId?: string
  groupDisplayName?: string
}>

type PlacedEmail = Partial<
  Pick<EmailRow, 'accountId' | 'folderId' | 'folders' | 'conversationId' | 'groupId'>
>
type GroupNameResolver = (accountId: string, groupId: string) => string | null | undefined

/** The group folder of a message. The viewed folder counts only for a message that names no folder of its own. */
export const resolveGroupFolderId = (email: PlacedEmail, viewFolderId?: string | null): string | null => {
  const ownFolderIds = [email.folderId, ...(email.folders ?? [])].filter(Boolean)
  const folderIds = ownFolderIds.length > 0 ? ownFolderIds : [viewFolderId]
  return folderIds.find(folderId => isGroupFolderId(folderId, email.accountId)) ?? null
}

export const isGroupEmailInView = (
  email: PlacedEmail | null | undefined,
  viewFolderId?: string | null,
): boolean => Boolean(email && resolveGroupFolderId(email, viewFolderId))

/** What a request needs to read a message from its group. Null for a message outside a group mailbox. */
export const deriveGroupReadParams = (
  email: PlacedEmail | null | undefined,
  resolveGroupName?: GroupNameResolver | null,
  viewFolderId?: string | null,
): GroupReadParams | null => {
  if (!email) return null
  const groupId = resolveGroupFolderId(email, viewFolderId)?.slice(GROUP_FOLDER_PREFIX.length)
  if (!groupId) return null
  const { accountId, conversationId } = email
  const groupDisplayName = accountId && resolveGroupName?.(accountId, groupId)
  return { groupId, ...(conversationId && { conversationId }), ...(groupDisplayName && { groupDisplayName }) }
}

/** The same for a message of which only the ids are known. Its conversation id comes from the cache. */
export const findGroupReadParams = async (
  mail: Pick<MailFacade, 'readEmail'>,
  {
    emailId,
    accountId,
    folderId,
  }: Readonly<{ emailId: string; accountId: string; folderId?: string | null }>,
): Promise<GroupReadParams | null> => {
  if (!folderId || !isGroupFolderId(folderId, accountId)) return null
  const cached = await mail.readEmail({ emailId, accountId, cacheOnly: true }).catch(() => null)
  return deriveGroupReadParams({ folderId, conversationId: cached?.conversationId ?? null })
}

/** What a request needs to read a file from a group post. Null for any other file. */
export const deriveGroupAttachmentParams = (
  email: PlacedEmail | null | undefined,
  attachment: Pick<EmailAttachment, 'postId'> | null | undefined,
  viewFolderId?: string | null,
): GroupAttachmentParams | null => {
  if (!email?.conversationId || !attachment?.postId) return null
  const groupId = email.groupId || deriveGroupReadParams(email, null, viewFolderId)?.groupId
  return groupId ? { groupId, conversationId: email.conversationId, postId: attachment.postId } : null
}
