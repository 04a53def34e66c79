import { callMain } from '#renderer/core/bridge.ts'
import { flattenAccountFolders } from '#shared/mail/folder-tree.ts'
import { FOLDER_KEY_WELL_KNOWN, FOLDER_MATCHERS } from '#shared/mail/folders.ts'
import type { Folder } from '#shared/types/account.ts'
import type { EmailRow } from '#shared/types/email.ts'

/** A message in Gmail also has labels, which are not folders. These names distinguish the two. */
const PLACES = ['inbox', 'archive', 'trash', 'spam'] as const

/** Finds the folder from which an open message would be moved. */
export const findSourceFolderId = async (
  email: EmailRow,
  folders: readonly Folder[],
): Promise<string | undefined> => {
  if (email.folderId) return email.folderId
  const folderIds = await readCachedFolderIds(email)
  // Outlook and IMAP servers can nest folders.
  const holding = flattenAccountFolders({ primary: folders }).filter(({ id }) => folderIds.includes(id))
  const place = PLACES.map(key => holding.find(FOLDER_MATCHERS[key])).find(Boolean)
  return (place ?? holding[0] ?? folders.find(isInbox))?.id
}

/** A message from the cache does not name its folder. Its conversation does, if deleted messages are included. */
const readCachedFolderIds = async ({ id, accountId, threadId }: EmailRow): Promise<readonly string[]> => {
  if (!threadId) return []
  const query = { accountId, threadId, folderWellKnownName: FOLDER_KEY_WELL_KNOWN.trash, headersOnly: true }
  const members = await callMain(main => main.mail?.getLocalThreadMembers(query))
  return (members.success && members.data.find(member => member.id === id)?.folders) || []
}

const isInbox = ({ wellKnownName, name }: Folder): boolean =>
  [wellKnownName, name].some(word => word?.toLowerCase() === 'inbox')
