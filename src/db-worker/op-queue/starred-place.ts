// Gmail's starred mail lies under a label too, which the cache gives and takes with the user's star.

import { providerKindFromAccountId } from '#shared/mail/account-ids.ts'
import { recordOf } from '#shared/outside-values.ts'
import type { EnqueueInput } from '#shared/types/op-queue.ts'
import type { StoreContext } from '../mail-store/core/store-context.ts'
import { storedRecord } from '../mail-store/core/stored-json.ts'
import { countedWrite } from '../mail-store/folders/folder-counters.ts'
import { folderCursors } from '../mail-store/folders/folder-cursors.ts'

const STARRED = 'STARRED'

/** Gmail gives starred mail a label, which only a sync brings. Without a network that can take long. */
export const placeAmongStarred = (
  store: StoreContext,
  { accountId, emailId, apply }: Pick<EnqueueInput, 'accountId' | 'emailId'> & Readonly<{ apply: object }>,
): void => {
  if (!emailId || !('isStarred' in apply) || providerKindFromAccountId(accountId) !== 'gmail') return
  const places = { account: accountId, email: emailId, label: STARRED }
  countedWrite(store, [emailId], () => {
    if (!apply.isStarred) return void store.run(TAKE_BACK_STAR_SQL, places)
    store.run(PLACE_STARRED_SQL, places)
    folderCursors(store).coverMovedMail(accountId, STARRED, { emailId })
  })
}

/** For a change that is tried again, and may be a star that was lost. */
export const placeAmongStarredAgain = (store: StoreContext, opId: string): void => {
  const star = store.get<{ accountId: string; emailId: string | null; payload: string }>(
    `SELECT account_id AS accountId, email_id AS emailId, payload_json AS payload FROM op_queue
    WHERE id = ? AND op_type = 'star'`,
    opId,
  )
  if (star) placeAmongStarred(store, { ...star, apply: recordOf(storedRecord(star.payload).apply) })
}

/** Before a change goes that may have been a star: one that the server never got leaves the mail where it was. */
export const takeBackLostStar = (store: StoreContext, opId: string): void => {
  const star = store.get<{ account: string; email: string }>(
    `SELECT account_id AS account, email_id AS email FROM op_queue AS lost
    WHERE id = ? AND op_type = 'star' AND status <> 'confirmed' AND NOT EXISTS (
      SELECT 1 FROM op_queue other WHERE other.account_id = lost.account_id AND other.email_id = lost.email_id
        AND other.op_type = 'star' AND other.status IN ('queued', 'running') AND other.id <> lost.id)`,
    opId,
  )
  if (!star || providerKindFromAccountId(star.account) !== 'gmail') return
  countedWrite(store, [star.email], () => void store.run(TAKE_BACK_STAR_SQL, { ...star, label: STARRED }))
}

/** What is thrown away shows under no other label. */
const PLACE_STARRED_SQL = `
  INSERT INTO email_folders (email_id, account_id, folder_id, date_ts)
  SELECT email_id, account_id, :label, max(date_ts) FROM email_folders
  WHERE account_id = :account AND email_id = :email
  GROUP BY email_id, account_id HAVING max(folder_id IN ('SPAM', 'TRASH')) = 0
  ON CONFLICT DO NOTHING`

/** The server has never heard of that star, and will not tell that it is gone. */
const TAKE_BACK_STAR_SQL = `
  DELETE FROM email_folders WHERE account_id = :account AND email_id = :email AND folder_id = :label
    AND (SELECT is_starred FROM emails WHERE id = :email) = 0`
