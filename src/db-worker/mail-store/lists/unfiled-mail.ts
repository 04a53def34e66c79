import type { EmailRow } from '#shared/types/email.ts'
import { type EmailTableRow, rowToEmail } from '../core/email-record.ts'
import { _applyOverlayBatch } from '../core/overlay-rows.ts'
import { UP_TO_LIMIT } from '../core/queries.ts'
import type { StoreContext } from '../core/store-context.ts'
import { LIST_ORDER, LISTED_COLUMNS, LISTED_MESSAGES, readListFloor } from './folder-pages.ts'
import { type ListedFolder, listConditions, placeConditions, valuesOf, whereOf } from './list-statements.ts'

export type UnfiledQuery = ListedFolder &
  Readonly<{
    /** Epoch milliseconds. */
    sinceTs: number
    limit: number
    /** Leaves out mail that is also in one of these folders. */
    excludeFolderIds: readonly string[]
  }>

// The message is in none of the excluded folders. The plus keeps SQLite from searching each of them, since a
// message is only in one or two.
const IS_UNFILED = `NOT EXISTS (
  SELECT 1 FROM email_folders filed
  WHERE filed.account_id = ef.account_id AND filed.email_id = ef.email_id
    AND +filed.folder_id IN (SELECT value FROM json_each(:excluded)))`

export const unfiledMail = (store: StoreContext) => ({
  /** Lists mail in the order of the folder's list, without bodies. */
  listUnfiledEmails({ sinceTs, limit, excludeFolderIds, ...folder }: UnfiledQuery): readonly EmailRow[] {
    const conditions = [
      ...placeConditions(folder, readListFloor(store, folder, { sinceTs })),
      { sql: IS_UNFILED, values: { excluded: JSON.stringify(excludeFolderIds) } },
      ...listConditions({}),
    ]
    const rows = store.all<EmailTableRow>(
      `SELECT ${LISTED_COLUMNS} FROM ${LISTED_MESSAGES} WHERE ${whereOf(conditions)} ${LIST_ORDER} ${UP_TO_LIMIT}`,
      { ...valuesOf(conditions), limit },
    )
    return _applyOverlayBatch(
      store,
      rows.map(row => rowToEmail(row, null, folder.folderId)),
    )
  },
})
