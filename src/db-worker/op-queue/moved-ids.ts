// Stores the ids that IMAP messages had before their moves. Other parts, such as the agent, may have stored an old one
// and still use it after the next start.

import type { ImapMessageMove } from '#shared/types/op-queue.ts'
import type { StoreContext } from '../mail-store/core/store-context.ts'
import { inTransaction } from '../transaction.ts'

type FiledEmail = Readonly<{ emailId: string; accountId: string; folderId: string }>

const MAX_MOVED_IDS = 5000

export const movedIds = (store: StoreContext) => ({
  noteMovedIds(moves: readonly ImapMessageMove[]): void {
    inTransaction(store.connection, () => {
      for (const { oldId, newId } of moves)
        store.run('INSERT OR REPLACE INTO moved_ids (old_id, new_id) VALUES (?, ?)', oldId, newId)
      store.run(
        'DELETE FROM moved_ids WHERE rowid <= (SELECT rowid FROM moved_ids ORDER BY rowid DESC LIMIT 1 OFFSET ?)',
        MAX_MOVED_IDS,
      )
    })
  },

  /** Returns the oldest first. */
  listMovedIds: (): readonly ImapMessageMove[] =>
    store.all<ImapMessageMove>('SELECT old_id AS oldId, new_id AS newId FROM moved_ids ORDER BY rowid'),

  /** Returns where the cache has the moved messages now. */
  listMovedPlaces: (): readonly FiledEmail[] =>
    store.all<FiledEmail>(`
      SELECT place.email_id AS emailId, place.account_id AS accountId, place.folder_id AS folderId
      FROM moved_ids CROSS JOIN email_folders place ON place.email_id = moved_ids.new_id`),
})
