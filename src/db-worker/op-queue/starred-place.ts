// Keeps Gmail's label of starred mail in step with the user's star in the cache.

import { providerKindFromAccountId } from '#shared/mail/account-ids.ts'
import { recordOf } from '#shared/outside-values.ts'
import type { EnqueueInput } from '#shared/types/op-queue.ts'
import type { StoreContext } from '../mail-store/core/store-context.ts'
import { storedRecord } from '../mail-store/core/stored-json.ts'
import { writeAndUpdateCounts } from '../mail-store/folders/folder-counters.ts'
import { folderCursors } from '../mail-store/folders/folder-cursors.ts'

const STARRED = 'STARRED'

/**
 * Adds or removes the label at once. Otherwise only a synchronisation would bring it, which can take long
 * without a network.
 */
export const updateStarredLabel = (
  store: StoreContext,
  { accountId, emailId, apply }: Pick<EnqueueInput, 'accountId' | 'emailId'> & Readonly<{ apply: object }>,
): void => {
  if (!emailId || !('isStarred' in apply) || providerKindFromAccountId(accountId) !== 'gmail') return
  const places = { account: accountId, email: emailId, label: STARRED }
  writeAndUpdateCounts(store, [emailId], () => {
    if (!apply.isStarred) return void store.run(TAKE_BACK_STAR_SQL, places)
    store.run(PLACE_STARRED_SQL, places)
    folderCursors(store).lowerFloorToMovedMail(accountId, STARRED, { emailId })
  })
}

/** Does so for a change that is tried again, if it is a star. */
export const restoreStarredLabel = (store: StoreContext, opId: string): void => {
  const star = store.get<{ accountId: string; emailId: string | null; payload: string }>(
    `SELECT account_id AS accountId, email_id AS emailId, payload_json AS payload FROM op_queue
    WHERE id = ? AND op_type = 'star'`,
    opId,
  )
  if (star) updateStarredLabel(store, { ...star, apply: recordOf(storedRecord(star.payload).apply) })
}

/**
 * Called before a change is removed. If it is a star that the server never got, the label is removed again.
 */
export const removeLostStarLabel = (store: StoreContext, opId: string): void => {
  const star = store.get<{ account: string; email: string }>(
    `SELECT account_id AS account, email_id AS email FROM op_queue AS lost
    WHERE id = ? AND op_type = 'star' AND status <> 'confirmed' AND NOT EXISTS (
      SELECT 1 FROM op_queue other WHERE other.account_id = lost.account_id AND other.email_id = lost.email_id
        AND other.op_type = 'star' AND other.status IN ('queued', 'running') AND other.id <> lost.id)`,
    opId,
  )
  if (!star || providerKindFromAccountId(star.account) !== 'gmail') return
  writeAndUpdateCounts(
    store,
    [star.email],
    () => void store.run(TAKE_BACK_STAR_SQL, { ...star, label: STARRED }),
  )
}

/** Adds the label, except for mail in spam or trash, which has no other label. */
const PLACE_STARRED_SQL = `
  INSERT INTO email_folders (email_id, account_id, folder_id, date_ts)
  SELECT email_id, account_id, :label, max(date_ts) FROM email_folders
  WHERE account_id = :account AND email_id = :email
  GROUP BY email_id, account_id HAVING max(folder_id IN ('SPAM', 'TRASH')) = 0
  ON CONFLICT DO NOTHING`

/** Removes the label. The server never knew about that star, and will not report that it is gone. */
const TAKE_BACK_STAR_SQL = `
  DELETE FROM email_folders WHERE account_id = :account AND email_id = :email AND folder_id = :label
    AND (SELECT is_starred FROM emails WHERE id = :email) = 0`
