import type { ChangesPage } from '#main/mail-api/changes/changes-page.ts'
import { computeEmailFolders } from '../cache/email-folders.ts'
import { readFolderDelta } from './patch-record.ts'

/** Lists the messages that no longer lie in the folder, by what the page says last of each. */
export const listMovedOut = (
  { added, updated, deleted }: Pick<ChangesPage, 'added' | 'updated' | 'deleted'>,
  folderId: string,
): readonly string[] => {
  const movedOut = new Set(deleted)
  const note = (emailId: string, isThere: boolean): void => {
    if (isThere) movedOut.delete(emailId)
    else movedOut.add(emailId)
  }
  for (const { emailId, patch } of updated) {
    const delta = readFolderDelta(patch)
    if (delta.removed.includes(folderId)) note(emailId, false)
    if (delta.added.includes(folderId)) note(emailId, true)
  }
  for (const email of added) note(email.id, computeEmailFolders(email).includes(folderId))
  return [...movedOut]
}
