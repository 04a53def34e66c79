// Keeps mail unread that the user moves into a folder after "Mark all read", which covers everything in the
// folder.

import type { EnqueueInput } from '#shared/types/op-queue.ts'
import {
  folderReadMaskForEmail,
  folderReads,
  READ_UP_TO,
  unreadOverlayExpr,
} from '../mail-store/core/overlay-sql.ts'
import type { StoreContext } from '../mail-store/core/store-context.ts'

const IS_BEING_READ_SQL = folderReads('1', ':account', ':folder')

/**
 * Condition: the message has left the folder only after the click `live`, so that this was meant for it too.
 */
const HAS_LEFT_SINCE = `(live.created_at <= :removedAt OR EXISTS (
  SELECT 1 FROM op_queue removal
  WHERE removal.account_id = :account AND removal.source_folder = :folder AND removal.rowid > live.rowid
    AND (removal.email_id = e.id OR removal.thread_id = e.thread_id)))`

/** Binds `account`, `folder`, `removedAt`, and either `email` or `thread`. */
const UNREAD_ARRIVALS_SQL = `
  SELECT e.id FROM emails e
  WHERE (e.id = :email OR e.thread_id = :thread) AND e.is_draft = 0
    AND EXISTS (${folderReads('1', ':account', ':folder')}
      AND ${READ_UP_TO} >= unixepoch(e.date, 'subsec') * 1000 AND NOT ${HAS_LEFT_SINCE})
    AND NOT EXISTS (SELECT 1 FROM email_folders held
      WHERE held.account_id = :account AND held.email_id = e.id AND held.folder_id = :folder)
    AND NOT ${folderReadMaskForEmail('e.id', ':account')} AND ${unreadOverlayExpr('e.id', ':account', 'e.unread')}`

/**
 * Returns the marks to queue ahead of the move: with a mark of its own, a message stays unread while its
 * folder is marked read.
 */
export const listUnreadMarksForMove = (store: StoreContext, move: EnqueueInput): readonly EnqueueInput[] => {
  const { accountId, accountEmail, apply, emailId, impliedTarget, threadId, undoOf } = move
  // The undo of a removal implies no target, but names the folder to which it returns.
  const restored = 'restoreFolderId' in apply ? apply.restoreFolderId : undefined
  const folder = 'targetFolderId' in apply ? apply.targetFolderId : (impliedTarget ?? restored)
  if (!folder || !store.get(IS_BEING_READ_SQL, { account: accountId, folder })) return []
  const mail = { email: emailId, thread: emailId ? null : (threadId ?? null) }
  // The undo of a removal has deleted its row. That of a move only starts now, and the move is still there.
  const removedAt = undoOf && !undoOf.isSecondMove ? undoOf.createdAt : 0
  const values = { account: accountId, folder, ...mail, removedAt }
  return store.all<{ id: string }>(UNREAD_ARRIVALS_SQL, values).map(({ id }) => ({
    accountId,
    accountEmail,
    emailId: id,
    opType: 'mark-read',
    apply: { isRead: false },
  }))
}
