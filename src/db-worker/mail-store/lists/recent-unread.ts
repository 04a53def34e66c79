/*
 * Selects unread mail across accounts with the waiting changes already counted in the conditions,
 * then applies those changes to the finished rows as well, so that their fields match the
 * selection.
 */
import type { EmailRow } from '#shared/types/email.ts'
import { type EmailTableRow, rowToEmail } from '../core/email-record.ts'
import { _applyOverlayBatch } from '../core/overlay-rows.ts'
import { folderReadMaskForEmail, unreadOverlayExpr } from '../core/overlay-sql.ts'
import { UP_TO_LIMIT } from '../core/queries.ts'
import { clamp } from '../core/record-fields.ts'
import type { StoreContext } from '../core/store-context.ts'

/**
 * The plus keeps SQLite from using an index on account_id for this condition.
 */
const RECENT_UNREAD_SQL = `
  SELECT e.* FROM emails e
  WHERE +e.account_id IN (SELECT value FROM json_each(:accounts))
    AND ${unreadOverlayExpr('e.id', 'e.account_id', 'e.unread')}
    AND NOT ${folderReadMaskForEmail('e.id', 'e.account_id')}
    AND (:folder IS NULL OR EXISTS (
      SELECT 1 FROM email_folders held
      WHERE held.account_id = e.account_id AND held.email_id = e.id AND held.folder_id = :folder))
  ORDER BY e.date DESC ${UP_TO_LIMIT}`

export const recentUnread = (store: StoreContext) => ({
  /** Lists unread messages, newest first and without bodies. Waiting changes are applied. */
  listRecentUnread(
    accountIds: readonly string[],
    folderId: string | null,
    limit: number,
  ): readonly EmailRow[] {
    // An empty folder id becomes null, which switches the folder condition off. The lower bound of
    // 0 matters because SQLite takes a negative LIMIT as no limit.
    const rows = store.all<EmailTableRow>(RECENT_UNREAD_SQL, {
      accounts: JSON.stringify(accountIds ?? []),
      folder: folderId || null,
      limit: clamp(limit, 0, Number.MAX_SAFE_INTEGER),
    })
    return _applyOverlayBatch(
      store,
      rows.map(row => rowToEmail(row)),
    )
  },
})
