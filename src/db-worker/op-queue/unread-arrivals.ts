// "Mark all read" masks whatever lies in its folder. Unread mail that the user moves there afterwards was not meant.

import type { EnqueueInput } from '#shared/types/op-queue.ts'
import {
  folderReadMaskExpr,
  folderReadMaskForEmail,
  folderReads,
  unreadOverlayExpr,
} from '../mail-store/core/overlay-sql.ts'
import type { StoreContext } from '../mail-store/core/store-context.ts'

const IS_BEING_READ_SQL = folderReads('1', ':account', ':folder')

/** Takes `account`, `folder`, and either `email` or `thread`. */
const UNREAD_ARRIVALS_SQL = `
  SELECT e.id FROM emails e
  WHERE (e.id = :email OR e.thread_id = :thread) AND e.is_draft = 0
    AND ${folderReadMaskExpr(':account', ':folder', `unixepoch(e.date, 'subsec') * 1000`)}
    AND NOT EXISTS (SELECT 1 FROM email_folders held
      WHERE held.account_id = :account AND held.email_id = e.id AND held.folder_id = :folder)
    AND NOT ${folderReadMaskForEmail('e.id', ':account')} AND ${unreadOverlayExpr('e.id', ':account', 'e.unread')}`

/** To be queued ahead of the move: a mark of its own shows a message as unread through the mask. */
export const listMarksOfArrivals = (store: StoreContext, move: EnqueueInput): readonly EnqueueInput[] => {
  const { accountId, accountEmail, apply, emailId, impliedTarget, threadId } = move
  const folder = 'targetFolderId' in apply ? apply.targetFolderId : impliedTarget
  if (!folder || !store.get(IS_BEING_READ_SQL, { account: accountId, folder })) return []
  const mail = { email: emailId, thread: emailId ? null : (threadId ?? null) }
  const arrivals = store.all<{ id: string }>(UNREAD_ARRIVALS_SQL, { account: accountId, folder, ...mail })
  return arrivals.map(({ id }) => ({
    accountId,
    accountEmail,
    emailId: id,
    opType: 'mark-read',
    apply: { isRead: false },
  }))
}
