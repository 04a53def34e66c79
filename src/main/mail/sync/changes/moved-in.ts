// Finds mail that has moved into a synced folder. Gmail reports a move as a change of labels. A message that the cache
// does not hold has no row to change, and one that is older than the oldest mail in a folder's list stays hidden: both
// would be missing from the folder that they have entered.

import type { EmailPatch } from '#main/mail-api/changes/changes-page.ts'
import type { ParsedEmail } from '#main/mail-api/wire/message.ts'
import { GMAIL_SYNTHETIC_ARCHIVE_ID } from '#shared/mail/folder-ids.ts'
import { computeEmailFolders } from '../cache/email-folders.ts'
import { _accumulateAddedDate, createOldestAddedDates, type OldestAddedDates } from '../pull/load-more.ts'
import { _isFolderLive } from '../sync-accounts.ts'
import type { SyncContext } from '../sync-types.ts'
import { readFolderDelta } from './patch-record.ts'

type Moves = Readonly<{
  /** Mail outside the cache that may have entered a synced folder. */
  uncachedIds: readonly string[]
  cached: OldestAddedDates
}>

export const readMoves = async (
  sync: SyncContext,
  accountId: string,
  updates: readonly EmailPatch[],
): Promise<Moves> => {
  const uncachedIds = new Set<string>()
  const cached = createOldestAddedDates()
  const moves = updates.filter(({ patch }) => listTargets(patch).length > 0)
  const stored = moves.length > 0 ? await sync.storage.getStoredEmails(moves.map(move => move.emailId)) : []
  const storedById = new Map(stored.map(email => [email.id, email]))
  for (const { emailId, patch } of moves) {
    const email = storedById.get(emailId)
    for (const folderId of listTargets(patch)) {
      if (email) _accumulateAddedDate(cached, folderId, email)
      else if (await _isFolderLive(sync, accountId, folderId)) uncachedIds.add(emailId)
    }
  }
  return { uncachedIds: [...uncachedIds], cached }
}

export const fileUnlabelledInArchive = <Email extends ParsedEmail>(email: Email): Email =>
  computeEmailFolders(email).length > 0 ? email : { ...email, folderId: GMAIL_SYNTHETIC_ARCHIVE_ID }

const listTargets = (patch: EmailPatch['patch']): readonly string[] => {
  const { added, removed } = readFolderDelta(patch)
  return removed.length > 0 ? [...added, GMAIL_SYNTHETIC_ARCHIVE_ID] : added
}
