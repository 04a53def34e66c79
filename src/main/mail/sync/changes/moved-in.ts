// Gmail tells a move as a change of labels. A message that the cache does not hold has no row to change, and would be
// missing from the folder that it has entered.

import type { EmailPatch } from '#main/mail-api/changes/changes-page.ts'
import { GMAIL_SYNTHETIC_ARCHIVE_ID } from '#shared/mail/folder-ids.ts'
import type { EmailRow } from '#shared/types/email.ts'
import { computeEmailFolders } from '../cache/email-folders.ts'
import { _isFolderLive } from '../sync-accounts.ts'
import type { SyncContext } from '../sync-types.ts'
import { readFolderDelta } from './patch-record.ts'

/** The ids of those that may have entered a synced folder. */
export const findUncachedMoves = async (
  sync: SyncContext,
  accountId: string,
  updates: readonly EmailPatch[],
): Promise<readonly string[]> => {
  const moves = updates.filter(({ patch }) => listTargets(patch).length > 0)
  if (moves.length === 0) return []
  const stored = await sync.storage.getStoredEmails(moves.map(({ emailId }) => emailId))
  const storedIds = new Set(stored.map(({ id }) => id))
  const found = new Set<string>()
  for (const { emailId, patch } of moves.filter(({ emailId }) => !storedIds.has(emailId))) {
    for (const folderId of listTargets(patch))
      if (await _isFolderLive(sync, accountId, folderId)) found.add(emailId)
  }
  return [...found]
}

export const fileUnlabelledInArchive = (email: EmailRow): EmailRow =>
  computeEmailFolders(email).length > 0 ? email : { ...email, folderId: GMAIL_SYNTHETIC_ARCHIVE_ID }

const listTargets = (patch: EmailPatch['patch']): readonly string[] => {
  const { added, removed } = readFolderDelta(patch)
  return removed.length > 0 ? [...added, GMAIL_SYNTHETIC_ARCHIVE_ID] : added
}
