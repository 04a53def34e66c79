// Updates parts of a stored message: its flags when the user acts, and whatever the server's changes tell
// about it.

import type { SQLInputValue } from 'node:sqlite'
import {
  GMAIL_SYNTHETIC_ARCHIVE_ID,
  isGmailArchivedFolderSet,
  isGmailStateLabel,
  updateGmailStarLabel,
} from '#shared/mail/folder-ids.ts'
import { type EmailTableRow, type IncomingEmail, toIsoDate } from '../core/email-record.ts'
import {
  _normaliseFolderIdList,
  _patchTouchesContent,
  columnText,
  parseDateMs,
} from '../core/record-fields.ts'
import type { StoreContext } from '../core/store-context.ts'
import { storedRecord } from '../core/stored-json.ts'
import { writeAndUpdateCounts } from '../folders/folder-counters.ts'
import { _withRestorePins, _writeFolderMembership, readFoldersByEmail } from '../folders/folder-membership.ts'
import { reindexEmail } from '../search/full-text-index.ts'
import { _isThreadSnoozed } from '../threads/thread-snooze.ts'
import { _hasPendingDraft } from './pending-drafts.ts'
import { storedEmailRow } from './row-write.ts'

export type FlagPatch = Readonly<{ unread?: boolean | null; isStarred?: boolean | null }>

/** Converts a value for its column. Undefined leaves the column as it is. */
type ColumnValue = (value: unknown) => SQLInputValue | undefined

const flag: ColumnValue = value => (value ? 1 : 0)
const oppositeFlag: ColumnValue = value => (value ? 0 : 1)
const nonEmptyText: ColumnValue = value => (typeof value === 'string' && value ? value : undefined)

/** Maps fields of a patch to columns. Names of columns never come from the patch itself. */
const COLUMNS: ReadonlyMap<string, readonly [column: string, ColumnValue]> = new Map([
  ['is_starred', ['is_starred', flag]],
  ['isStarred', ['is_starred', flag]],
  ['is_draft', ['is_draft', flag]],
  ['isDraft', ['is_draft', flag]],
  ['unread', ['unread', flag]],
  ['is_read', ['unread', oppositeFlag]],
  ['isRead', ['unread', oppositeFlag]],
  ['has_attachments', ['has_attachments', flag]],
  ['hasAttachments', ['has_attachments', flag]],
  ['provider_category', ['provider_category', nonEmptyText]],
  ['providerCategory', ['provider_category', nonEmptyText]],
  ['unified_category', ['unified_category', nonEmptyText]],
  ['unifiedCategory', ['unified_category', nonEmptyText]],
  ['subject', ['subject', columnText]],
  ['snippet', ['snippet', columnText]],
  ['from_addr', ['from_addr', columnText]],
  ['date', ['date', toIsoDate]],
  ['platform', ['platform', columnText]],
  ['draft_id', ['draft_id', columnText]],
  ['message_id', ['message_id', columnText]],
  ['thread_id', ['thread_id', columnText]],
  ['conversation_id', ['conversation_id', columnText]],
])

/** Fields that are not stored here: folders, which have rows of their own, and names of earlier versions. */
const NOT_STORED: ReadonlySet<string> = new Set([
  'folder_id',
  'folderId',
  'added_folder_ids',
  'addedFolderIds',
  'removed_folder_ids',
  'removedFolderIds',
  'is_flagged',
  'isFlagged',
  'flag_color',
  'flagColor',
])

const SEARCHED_KEYS = ['subject', 'snippet', 'from_addr', 'from', 'to', 'cc'] as const

export const emailPatches = (store: StoreContext) => ({
  /** Returns the folders of the message, whose lists have changed. */
  patchEmailMeta(emailId: string, patch: FlagPatch): readonly string[] {
    if (!emailId || !patch) return []
    const { unread = null, isStarred = null } = patch
    writeAndUpdateCounts(store, [emailId], () =>
      store.run(
        `UPDATE emails SET unread = ifnull(?, unread), is_starred = ifnull(?, is_starred) WHERE id = ?`,
        unread === null ? null : Number(unread),
        isStarred === null ? null : Number(isStarred),
        emailId,
      ),
    )
    return store
      .all<{ folder_id: string }>('SELECT DISTINCT folder_id FROM email_folders WHERE email_id = ?', emailId)
      .map(row => row.folder_id)
  },

  /**
   * Updates a message from a patch with the server's field names. Fields without a column go into the
   * extras. `accountId` tells whose folders the patch is about: the row names only one of the accounts that
   * share the message.
   */
  patchEmail(emailId: string, patch: IncomingEmail, accountId?: string): void {
    const keys = Object.keys(patch ?? {})
    if (!emailId || keys.length === 0) return
    if (_patchTouchesContent(patch) && _hasPendingDraft(store, emailId)) {
      store.log.info(`[OfflineCache] patchEmail skip dirty_draft email_id:${emailId} (content patch)`)
      return
    }
    const row = storedEmailRow(store, emailId)
    if (!row) return
    const holderId = accountId ?? row.account_id
    const move = folderMoveIn(patch)
    // A draft that was read while it was in Gmail's trash was not stored as one. When it returns, only its
    // label tells.
    const returned: readonly Assignment[] = move.added.includes('DRAFT') ? [['is_draft', 1]] : []
    const columns = [...returned, ...columnsIn(patch)]
    const extras = Object.entries(patch).filter(([key]) => !COLUMNS.has(key) && !NOT_STORED.has(key))
    store.log.debug('[OfflineCache] patchEmail', {
      emailId,
      cols: columns.length,
      extras: extras.length,
      folderMove: move.target,
      folderDelta: move.isDelta ? `+${move.added.length}/-${move.removed.length}` : '-',
      keys: `[${keys.join(',')}]`,
    })
    writeAndUpdateCounts(store, [emailId], () => {
      writeColumns(store, emailId, columns)
      if (extras.length > 0) {
        const merged = { ...storedRecord(row.extras_json), ...Object.fromEntries(extras) }
        store.run('UPDATE emails SET extras_json = ? WHERE id = ?', JSON.stringify(merged), emailId)
      }
      const patched = storedEmailRow(store, emailId) ?? row
      if (patched.date && patched.date !== row.date) placeAtNewDate(store, row, patched.date)
      const folders = foldersAfter(store, patched, holderId, move)
      if (folders) {
        // An undo in the list of starred mail keeps the message there, unless it has lost its star.
        const places = _withRestorePins(store, emailId, holderId, folders).filter(
          folder => folder !== 'STARRED' || !move.removed.includes(folder),
        )
        const date = patched.date ?? new Date(store.now()).toISOString()
        _writeFolderMembership(store, emailId, holderId, places, date)
      }
      if (SEARCHED_KEYS.some(key => key in patch)) reindexEmail(store, patched)
    })
  },
})

type Assignment = readonly [column: string, value: SQLInputValue]

const columnsIn = (patch: IncomingEmail): readonly Assignment[] =>
  Object.entries(patch).flatMap(([key, given]): readonly Assignment[] => {
    const [column, toValue] = COLUMNS.get(key) ?? []
    const value = toValue?.(given)
    return column === undefined || value === undefined ? [] : [[column, value]]
  })

/** When two names stand for one column, the later one counts. */
const writeColumns = (store: StoreContext, emailId: string, columns: readonly Assignment[]): void => {
  const values = Object.fromEntries(columns)
  const assignments = Object.keys(values).map(column => `${column} = :${column}`)
  if (assignments.length === 0) return
  store.run(`UPDATE emails SET ${assignments.join(', ')} WHERE id = :id`, { ...values, id: emailId })
}

/**
 * Moves the message to its new date in the lists. A conversation that has come back from a snooze keeps the
 * place of its return.
 */
const placeAtNewDate = (store: StoreContext, { id, date }: EmailTableRow, newDate: string): void => {
  store.run(
    'UPDATE email_folders SET date_ts = ? WHERE email_id = ? AND date_ts = ?',
    parseDateMs(newDate),
    id,
    parseDateMs(date),
  )
}

type FolderMove = Readonly<{
  /** The only folder from now on. It outweighs the other fields. */
  target: string | undefined
  added: readonly string[]
  removed: readonly string[]
  isDelta: boolean
}>

const folderMoveIn = (patch: IncomingEmail): FolderMove => {
  const [target] = _normaliseFolderIdList([patch.folder_id, patch.folderId])
  const added = _normaliseFolderIdList(patch.added_folder_ids, patch.addedFolderIds)
  const removed = _normaliseFolderIdList(patch.removed_folder_ids, patch.removedFolderIds)
  return { target, added, removed, isDelta: target === undefined && added.length + removed.length > 0 }
}

/** Returns null when the message stays where it is. */
const foldersAfter = (
  store: StoreContext,
  { id, platform, thread_id, is_starred }: EmailTableRow,
  accountId: string,
  { target, added, removed, isDelta }: FolderMove,
): readonly string[] | null => {
  if (target !== undefined) return [target]
  if (!isDelta) return null
  const present = readFoldersByEmail(store, accountId, [id]).get(id) ?? []
  const folders = new Set([...present.filter(folder => !removed.includes(folder)), ...added])
  if (platform?.toLowerCase() !== 'gmail') return [...folders]

  for (const label of [...folders].filter(isGmailStateLabel)) folders.delete(label)
  // Updates Gmail's synthetic archive: mail is there when no label places it elsewhere, unless the user has
  // only snoozed it. Mail that was archived before that stays there.
  const wasArchived = folders.delete(GMAIL_SYNTHETIC_ARCHIVE_ID)
  const isHidden = !wasArchived && thread_id !== null && _isThreadSnoozed(store, accountId, thread_id)
  const isArchived = isGmailArchivedFolderSet(folders) && !isHidden
  const listedIn = isArchived ? [...folders, GMAIL_SYNTHETIC_ARCHIVE_ID] : [...folders]
  // Mail in spam or trash keeps its star. The patch may remove the star's label without naming the flag.
  return updateGmailStarLabel(listedIn, is_starred === 1 && !removed.includes('STARRED'))
}
