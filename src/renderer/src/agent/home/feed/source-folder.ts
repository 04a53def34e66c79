import { callMain } from '#renderer/core/bridge.ts'
import { flattenAccountFolders } from '#shared/mail/folder-tree.ts'
import { FOLDER_KEY_WELL_KNOWN, FOLDER_MATCHERS } from '#shared/mail/folders.ts'
import type { Folder } from '#shared/types/account.ts'
import type { EmailRow } from '#shared/types/email.ts'

/** Gmail's labels stand beside these, and are no places. */
const PLACES = ['inbox', 'archive', 'trash', 'spam'] as const

/** The folder that a move takes an opened message out of. */
export const findSourceFolderId = async (
  email: EmailRow,
  folders: readonly Folder[],
): Promise<string | undefined> => {
  if (email.folderId) return email.folderId
  const folderIds = await readCachedFolderIds(email)
  // Outlook and IMAP servers list folders below others.
  const holding = flattenAccountFolders({ primary: folders }).filter(({ id }) => folderIds.includes(id))
  const place = PLACES.map(key => holding.find(FOLDER_MATCHERS[key])).find(Boolean)
  return (place ?? holding[0] ?? folders.find(isInbox))?.id
}

/** A message that was opened from the cache names no folder. Its conversation does, with what was deleted of it. */
const readCachedFolderIds = async ({ id, accountId, threadId }: EmailRow): Promise<readonly string[]> => {
  if (!threadId) return []
  const query = { accountId, threadId, folderWellKnownName: FOLDER_KEY_WELL_KNOWN.trash, headersOnly: true }
  const members = await callMain(main => main.mail?.getLocalThreadMembers(query))
  return (members.success && members.data.find(member => member.id === id)?.folders) || []
}

const isInbox = ({ wellKnownName, name }: Folder): boolean =>
  [wellKnownName, name].some(word => word?.toLowerCase() === 'inbox')
