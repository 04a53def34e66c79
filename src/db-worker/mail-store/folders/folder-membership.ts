// Stores which folders hold a message. Two accounts may share messages: each has rows of its own and touches
// no others.

import { updateGmailStarLabel } from '#shared/mail/folder-ids.ts'
import type { EmailRow } from '#shared/types/email.ts'
import { _isOutsideBins } from '../core/folder-kinds.ts'
import { lastFolderLeft, RESTORE_PIN_SQL } from '../core/overlay-sql.ts'
import { _normaliseFolderIdSet, parseDateMs } from '../core/record-fields.ts'
import type { StoreContext } from '../core/store-context.ts'
import { _addContactsOfEmail } from '../records/contacts.ts'
import { writeAndUpdateCounts } from './folder-counters.ts'

export const folderMembership = (store: StoreContext) => ({
  /**
   * Returns the date of the newest message in the folder, in epoch milliseconds. Null for an empty folder.
   */
  getFolderMaxDateTs(accountId: string, folderId: string): number | null {
    const newest = store.get<{ date_ts: number | null }>(
      'SELECT max(date_ts) AS date_ts FROM email_folders WHERE account_id = ? AND folder_id = ?',
      accountId || null,
      folderId || null,
    )?.date_ts
    return newest ?? null
  },

  /** Returns the messages' folders in this account. Messages in no folder are missing. */
  getFoldersForEmails: (accountId: string, emailIds: readonly string[]): FoldersById =>
    readFoldersByEmail(store, accountId, emailIds),

  /** Same as `getFoldersForEmails`, by the name that the queue of changes uses. */
  listFolderIdsForEmails: (accountId: string, emailIds: readonly string[]): FoldersById =>
    readFoldersByEmail(store, accountId, emailIds),

  /**
   * Lists messages that are neither in their folder nor in the target, or were last taken out of their
   * folder. Leaves out messages that are not cached, which may be anywhere.
   */
  listEmailsTakenElsewhere: (places: readonly FiledEmail[], targetFolderId: string): readonly string[] =>
    store
      .all<{ email_id: string }>(TAKEN_ELSEWHERE, { places: JSON.stringify(places), target: targetFolderId })
      .map(row => row.email_id),

  /**
   * Lists messages that a recent change has moved into the folder. The server's list of the folder may still
   * lack them.
   */
  listEmailsJustMovedIn: (
    accountId: string,
    folderId: string,
    emailIds: readonly string[],
  ): readonly string[] =>
    store
      .all<{ id: string }>(MOVED_IN, { account: accountId, folder: folderId, ids: JSON.stringify(emailIds) })
      .map(row => row.id),

  /** Returns the folders of all accounts. */
  getFoldersForEmail: (emailId: string): readonly string[] =>
    store
      .all<{ folder_id: string }>(
        'SELECT DISTINCT folder_id FROM email_folders WHERE email_id = ?',
        emailId || null,
      )
      .map(row => row.folder_id),

  isEmailInFolder: (emailId: string, accountId: string, folderId: string): boolean =>
    store.get(
      'SELECT 1 FROM email_folders WHERE account_id = ? AND email_id = ? AND folder_id = ?',
      accountId || null,
      emailId || null,
      folderId || null,
    ) !== undefined,

  isLastFolderOfEmail: (emailId: string, accountId: string, folderId: string): boolean =>
    _isLastFolder(store, emailId, accountId, folderId),

  setEmailFolders: (emailId: string, accountId: string, folders: readonly string[]): void =>
    replaceEmailFolders(store, emailId, accountId, folders),
})

/**
 * Whether the message is in this folder only, counting all accounts. Never while an undo returns it there.
 */
export const _isLastFolder = (
  store: StoreContext,
  emailId: string,
  accountId: string,
  folderId: string,
): boolean => {
  const [place, ...others] = store.all<{ account_id: string; folder_id: string }>(
    'SELECT account_id, folder_id FROM email_folders WHERE email_id = ? LIMIT 2',
    emailId || null,
  )
  if (place?.account_id !== accountId || place.folder_id !== folderId || others.length > 0) return false
  return !_restorePinnedFolders(store, emailId, accountId).includes(folderId)
}

type FoldersById = ReadonlyMap<string, readonly string[]>
type FiledEmail = Readonly<{ emailId: string; accountId: string; folderId: string }>

const FOLDERS_OF_PLACE =
  'SELECT 1 FROM email_folders ef WHERE ef.account_id = place.account_id AND ef.email_id = place.email_id'

/**
 * Mail in Gmail's Sent does not count as taken elsewhere: nobody files mail there, it has only not got its
 * label yet.
 */
const TAKEN_ELSEWHERE = `
  WITH place AS (
    SELECT value ->> 'emailId' AS email_id, value ->> 'accountId' AS account_id, value ->> 'folderId' AS folder_id
    FROM json_each(:places))
  SELECT email_id FROM place
  WHERE ${lastFolderLeft('place.email_id', 'place.account_id')} = place.folder_id
    OR (EXISTS (${FOLDERS_OF_PLACE})
      AND NOT EXISTS (${FOLDERS_OF_PLACE} AND ef.folder_id IN (place.folder_id, :target, 'SENT')))`

const MOVED_IN = `
  SELECT asked.value AS id FROM json_each(:ids) asked
  WHERE ${lastFolderLeft('asked.value', ':account')} <> :folder`

/** Replaces all folders that the message has in this account. */
export const replaceEmailFolders = (
  store: StoreContext,
  emailId: string,
  accountId: string,
  folders: readonly string[],
): void => {
  if (!emailId) return
  const row = store.get<{ date: string | null; platform: string | null; is_starred: number }>(
    'SELECT date, platform, is_starred FROM emails WHERE id = ?',
    emailId,
  )
  const listedIn =
    row?.platform?.toLowerCase() === 'gmail' ? updateGmailStarLabel(folders, row.is_starred === 1) : folders
  const places = _withRestorePins(store, emailId, accountId, listedIn)
  const dateIso = row?.date ?? new Date(store.now()).toISOString()
  writeAndUpdateCounts(store, [emailId], () =>
    _writeFolderMembership(store, emailId, accountId, places, dateIso),
  )
}

type Place = Readonly<{ emailId: string; dateTs: number }>

/**
 * Adds messages to a folder, or changes their time in it. Their other folders stay. Ignores a message that
 * was deleted meanwhile.
 */
export const placeInFolder = (
  store: StoreContext,
  accountId: string,
  folderId: string,
  places: readonly Place[],
): void => {
  const place = store.statement(`
    INSERT INTO email_folders (email_id, account_id, folder_id, date_ts)
    SELECT id, ?, ?, ? FROM emails WHERE id = ?
    ON CONFLICT DO UPDATE SET date_ts = excluded.date_ts`)
  for (const { emailId, dateTs } of places) place.run(accountId, folderId, dateTs, emailId)
}

export const readFoldersByEmail = (
  store: StoreContext,
  accountId: string,
  emailIds: readonly string[],
): FoldersById => {
  const folders = new Map<string, string[]>()
  if (emailIds.length === 0) return folders
  const rows = store.all<{ email_id: string; folder_id: string }>(
    `SELECT ef.email_id, ef.folder_id FROM json_each(?) asked
    CROSS JOIN email_folders ef ON ef.account_id = ? AND ef.email_id = asked.value`,
    JSON.stringify([...new Set(emailIds)]),
    accountId,
  )
  for (const { email_id, folder_id } of rows) {
    const known = folders.get(email_id)
    if (known) known.push(folder_id)
    else folders.set(email_id, [folder_id])
  }
  return folders
}

/**
 * Adds the folders to each message. They are read under its own account: two accounts may share it and have
 * it in different folders.
 */
export const _attachFoldersForRows = (
  store: StoreContext,
  emails: readonly EmailRow[],
): readonly EmailRow[] => {
  const foldersOf = new Map(
    [...Map.groupBy(emails, ({ accountId }) => accountId)].map(([accountId, ofAccount]) => [
      accountId,
      readFoldersByEmail(
        store,
        accountId,
        ofAccount.map(({ id }) => id),
      ),
    ]),
  )
  return emails.map(email => {
    const folders = foldersOf.get(email.accountId)?.get(email.id)
    return folders ? { ...email, folders } : email
  })
}

/** Replaces the folders. Must run inside the caller's transaction. */
export const _writeFolderMembership = (
  store: StoreContext,
  emailId: string,
  accountId: string,
  folders: readonly string[],
  dateIso: string | null,
): void => {
  const wanted = _normaliseFolderIdSet(folders)
  const left = foldersHolding(store, accountId, emailId).filter(folderId => !wanted.has(folderId))
  const mayLeaveBin = left.length > 0 && !_isOutsideBins(store, emailId)
  for (const folderId of left) {
    store.run(
      'DELETE FROM email_folders WHERE account_id = ? AND email_id = ? AND folder_id = ?',
      accountId,
      emailId,
      folderId,
    )
  }
  const dateTs = parseDateMs(dateIso)
  // Inserts one row at a time: for several at once SQLite copies each page that it touches, which takes four
  // times as long.
  for (const folderId of wanted) {
    store.run(
      `INSERT INTO email_folders (email_id, account_id, folder_id, date_ts) VALUES (?, ?, ?, ?)
      ON CONFLICT DO UPDATE SET date_ts = excluded.date_ts`,
      emailId,
      accountId,
      folderId,
      dateTs,
    )
  }
  // People in spam are not added to the contacts, so those of this message are added now that it has left.
  if (mayLeaveBin && _isOutsideBins(store, emailId)) _addContactsOfEmail(store, emailId)
}

const foldersHolding = (store: StoreContext, accountId: string, emailId: string): readonly string[] =>
  store
    .all<{ folder_id: string }>(
      'SELECT folder_id FROM email_folders WHERE account_id = ? AND email_id = ?',
      accountId,
      emailId,
    )
    .map(row => row.folder_id)

/** Also returns true when the write would not change the folders. */
export const _folderMembershipMatches = (
  store: StoreContext,
  emailId: string,
  accountId: string,
  folders: readonly string[] | null,
): boolean => {
  const wanted = _normaliseFolderIdSet(folders)
  if (wanted.size === 0) return true
  const present = foldersHolding(store, accountId, emailId)
  return present.length === wanted.size && present.every(folderId => wanted.has(folderId))
}

/** Returns the folders into which an undo is putting the message back. */
export const _restorePinnedFolders = (
  store: StoreContext,
  emailId: string,
  accountId: string,
): readonly string[] => {
  // This runs at every write of a message. Mostly nothing is waiting, and this check takes an eighth of the
  // time.
  if (!store.get('SELECT 1 FROM op_queue WHERE account_id = ?', accountId)) return []
  return store
    .all<{ folder_id: string }>(RESTORE_PIN_SQL, { email: emailId, account: accountId })
    .map(row => row.folder_id)
}

/** Adds the folders of an undo: a server that has not yet heard of it must not take the message out again. */
export const _withRestorePins = (
  store: StoreContext,
  emailId: string,
  accountId: string,
  folders: readonly string[],
): readonly string[] => [...new Set([...folders, ..._restorePinnedFolders(store, emailId, accountId)])]
