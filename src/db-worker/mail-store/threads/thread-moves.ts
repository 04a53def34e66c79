// Takes messages and whole conversations out of folders, follows them to where a server has put them, and
// brings them back. Each account has its own folders for a message, even if another account has written it
// last.

import { isImapAccountId } from '#shared/mail/account-ids.ts'
import { foldersAfterMove, GMAIL_SYNTHETIC_ARCHIVE_ID, isGmailUserLabel } from '#shared/mail/folder-ids.ts'
import { isVedovudIntentMessageId } from '#shared/mail/message-ids.ts'
import { isMailboxScopedFolderId } from '../core/outlook-folder-names.ts'
import { restorePinSql } from '../core/overlay-sql.ts'
import { HELD_BY_ACCOUNT } from '../core/query-conditions.ts'
import { parseDateMs, SERVER_SIDE_IMAP_ID } from '../core/record-fields.ts'
import type { StoreContext } from '../core/store-context.ts'
import { writeAndUpdateCounts } from '../folders/folder-counters.ts'
import {
  _restorePinnedFolders,
  placeInFolder,
  readFoldersByEmail,
  replaceEmailFolders,
} from '../folders/folder-membership.ts'
import { _deleteEmailInCurrentTransaction } from '../messages/email-writes.ts'
import { _confirmImapMoveInCurrentTransaction } from '../messages/key-renames.ts'

/** A message's place in a folder, as it was before the message left it. */
export type FolderRowSnapshot = Readonly<{
  emailId: string
  accountId: string
  folderId: string
  dateTs: number
}>

/**
 * Keyed by the former id of each message: the folder into which an IMAP server has moved it, and its new id.
 */
export type ProviderMoves = Readonly<
  Record<string, Readonly<{ id?: string | null; folderId?: string | null; didMove?: boolean }>>
>

export const threadMoves = (store: StoreContext) => {
  const removeReturning = (
    emailId: string,
    accountId: string,
    folderId: string,
  ): FolderRowSnapshot | null => {
    if (!emailId || !accountId || !folderId) return null
    if (_restorePinnedFolders(store, emailId, accountId).includes(folderId)) return null
    const removed = writeAndUpdateCounts(store, [emailId], () =>
      store.get<{ date_ts: number }>(
        `DELETE FROM email_folders WHERE account_id = ? AND email_id = ? AND folder_id = ? RETURNING date_ts`,
        accountId,
        emailId,
        folderId,
      ),
    )
    return removed ? { emailId, accountId, folderId, dateTs: removed.date_ts } : null
  }

  return {
    /**
     * Returns the conversations in the folder, or only those of `among` that are there. A message without a
     * conversation counts as one.
     */
    getFolderThreadKeys(accountId: string, folderId: string, among?: readonly string[]): ReadonlySet<string> {
      if (among) {
        const values = { account: accountId, folder: folderId, keys: JSON.stringify(among) }
        return new Set(idsOf(store, HELD_THREAD_KEYS_SQL, values))
      }
      // Reads all keys as one text, which takes half the time of as many rows: a large inbox has tens of
      // thousands.
      const row = store.get<{ keys: string }>(
        `SELECT json_group_array(ifnull(e.thread_id, e.id)) AS keys
        FROM email_folders ef CROSS JOIN emails e ON e.id = ef.email_id
        WHERE ef.account_id = ? AND ef.folder_id = ?`,
        accountId || null,
        folderId || null,
      )
      const keys: readonly string[] = JSON.parse(row?.keys ?? '[]')
      return new Set(keys.filter(Boolean))
    },

    /**
     * Removes the message from a folder, and keeps the message itself. Returns false also when an undo is
     * returning it to this folder.
     */
    removeEmailFromFolder: (emailId: string, accountId: string, folderId: string): boolean =>
      removeReturning(emailId, accountId, folderId) !== null,

    /** Does the same, and returns what `restoreEmailFolderRow` needs to undo it. */
    removeEmailFromFolderReturning: removeReturning,

    restoreEmailFolderRow({ emailId, accountId, folderId, dateTs }: FolderRowSnapshot): void {
      if (!emailId || !accountId || !folderId) return
      writeAndUpdateCounts(store, [emailId], () =>
        placeInFolder(store, accountId, folderId, [{ emailId, dateTs }]),
      )
    },

    /** Returns how many messages have left. */
    removeThreadFromFolder(threadId: string, accountId: string, folderId: string): number {
      if (!threadId || !accountId || !folderId) return 0
      const values = { thread: threadId, account: accountId, folder: folderId }
      const leaving = idsOf(store, LEAVING_MEMBERS_SQL, values)
      return writeAndUpdateCounts(store, leaving, () => removeFromFolder(store, accountId, folderId, leaving))
    },

    /**
     * Called after a server has moved a conversation. Messages that were in other folders than the source
     * stay there.
     */
    relocateThreadToFolder(
      threadId: string,
      accountId: string,
      folderId: string,
      sourceFolderId?: string | null,
      providerEmailIds?: ProviderMoves | null,
    ): void {
      if (!threadId || !accountId || !folderId) return
      const values = { thread: threadId, account: accountId }
      const members = () =>
        sourceFolderId
          ? idsOf(store, MEMBERS_IN_FOLDER_SQL, { ...values, folder: sourceFolderId })
          : idsOf(store, MEMBERS_SQL, values)
      if (isImapAccountId(accountId)) {
        const moves = providerEmailIds ?? {}
        followImapMoves(store, accountId, folderId, providerEmailIds ? Object.keys(moves) : members(), moves)
        return
      }
      const ids = members()
      const foldersById = readFoldersByEmail(store, accountId, ids)
      for (const emailId of ids) {
        const present = foldersById.get(emailId) ?? []
        // At Gmail, a conversation that returns to the inbox keeps the user's labels.
        const labels = folderId === 'INBOX' ? present.filter(isGmailUserLabel) : []
        const folders = [...foldersAfterMove(accountId, present, folderId), ...labels]
        replaceEmailFolders(store, emailId, accountId, folders)
      }
    },

    /**
     * Returns a conversation to the inbox at the end of a snooze. Messages that were thrown away meanwhile,
     * or were never in the inbox, stay where they are. Without a time each message sorts by its own date.
     * Gmail mail that was snoozed in the archive comes to the inbox when it is due, but not when the snooze
     * is undone. On a repeated report of its return, the conversation stays as the user has filed it since.
     * Returns how many messages were missing from the folder.
     */
    restoreThreadToFolder(
      threadId: string,
      accountId: string,
      folderId: string,
      dateTs: number | null,
      occasion: 'due' | 'undone' | 'repeated' = 'due',
    ): number {
      const archive = { thread: threadId, account: accountId, folder: GMAIL_SYNTHETIC_ARCHIVE_ID }
      const isFiled =
        occasion === 'repeated' ||
        (occasion === 'undone' && idsOf(store, MEMBERS_IN_FOLDER_SQL, archive).length > 0)
      const placesApart = isFiled ? [GMAIL_PLACES_BESIDE_INBOX] : GMAIL_PLACES_APART
      return _restoreThreadToFolderSync(store, threadId, accountId, folderId, dateTs, placesApart)
    },
  }
}

const HELD_THREAD_KEYS_SQL = `
  SELECT asked.value AS id FROM json_each(:keys) asked WHERE EXISTS (
    SELECT 1 FROM emails e CROSS JOIN email_folders ef
      ON ef.account_id = :account AND ef.email_id = e.id AND ef.folder_id = :folder
    WHERE e.thread_id = asked.value OR (e.id = asked.value AND +e.thread_id IS NULL))`

const MEMBERS_SQL = `SELECT e.id FROM emails e WHERE e.thread_id = :thread AND ${HELD_BY_ACCOUNT}`

const MEMBERS_IN_FOLDER_SQL = `
  SELECT e.id FROM emails e CROSS JOIN email_folders ef
    ON ef.account_id = :account AND ef.email_id = e.id AND ef.folder_id = :folder
  WHERE e.thread_id = :thread`

const LEAVING_MEMBERS_SQL = `${MEMBERS_IN_FOLDER_SQL} AND :folder NOT IN (${restorePinSql('e.id', ':account')})`

const idsOf = (
  store: StoreContext,
  sql: string,
  values: Readonly<Record<string, string>>,
): readonly string[] => store.all<{ id: string }>(sql, values).map(({ id }) => id)

export const removeFromFolder = (
  store: StoreContext,
  accountId: string,
  folderId: string,
  emailIds: readonly string[],
): number =>
  store.run(
    `DELETE FROM email_folders
    WHERE account_id = ? AND folder_id = ? AND email_id IN (SELECT value FROM json_each(?))`,
    accountId,
    folderId,
    JSON.stringify(emailIds),
  )

/**
 * Updates the cache after an IMAP server has moved messages. One without a new id is deleted: the next
 * synchronisation brings it from its new folder.
 */
const followImapMoves = (
  store: StoreContext,
  accountId: string,
  folderId: string,
  members: readonly string[],
  moves: ProviderMoves,
): void => {
  const newIds = Object.values(moves).flatMap(({ id }) => id || [])
  const moved = members.filter(
    id =>
      (id.startsWith(SERVER_SIDE_IMAP_ID) || (moves[id] && isVedovudIntentMessageId(id))) &&
      !newIds.includes(id) &&
      moves[id]?.didMove !== false,
  )
  writeAndUpdateCounts(store, [...moved, ...newIds], () => {
    for (const emailId of moved) {
      const { id, folderId: newFolder } = moves[emailId] ?? {}
      const isFollowed =
        id && _confirmImapMoveInCurrentTransaction(store, emailId, id, accountId, newFolder || folderId)
      if (!isFollowed) _deleteEmailInCurrentTransaction(store, emailId)
    }
  })
}

const NEVER_IN_INBOX = ['TRASH', 'SPAM', 'DRAFT']

/** Labels with which a Gmail message is not in the inbox, or was sent by the user. */
export const GMAIL_PLACES_BESIDE_INBOX = [...NEVER_IN_INBOX, 'SENT', GMAIL_SYNTHETIC_ARCHIVE_ID]

/**
 * Labels with which a Gmail message stays where it is. If one list leaves no message to return, the next one
 * counts: the user may also snooze mail that was archived, or a reminder that was sent to oneself.
 */
const GMAIL_PLACES_APART = [GMAIL_PLACES_BESIDE_INBOX, [...NEVER_IN_INBOX, 'SENT'], NEVER_IN_INBOX]

/**
 * Selects the messages of the conversation that return, without those that are in another folder meanwhile.
 * Gmail's labels can stand side by side, except for those in `:excluding`. One Outlook mailbox may belong to
 * two accounts, and then the other one's place in the same folder counts too.
 */
const RETURNING_MEMBERS_SQL = `
  SELECT e.id, e.date, EXISTS (
    SELECT 1 FROM email_folders ef WHERE ef.account_id = :account AND ef.email_id = e.id AND ef.folder_id = :folder
  ) AS isThere
  FROM emails e
  WHERE e.thread_id = :thread
    AND (${HELD_BY_ACCOUNT} OR (:isOfOneMailbox AND lower(e.platform) = 'outlook' AND EXISTS (
      SELECT 1 FROM email_folders twin WHERE twin.email_id = e.id AND twin.folder_id = :folder)))
    AND NOT EXISTS (
      SELECT 1 FROM email_folders other WHERE other.email_id = e.id AND other.folder_id <> :folder
        AND (lower(e.platform) IS NOT 'gmail' OR other.folder_id IN (SELECT value FROM json_each(:excluding))))`

/** Synchronous, since it may run inside the transaction of an undo. */
export const _restoreThreadToFolderSync = (
  store: StoreContext,
  threadId: string,
  accountId: string,
  folderId: string,
  dateTs: number | null,
  placesApart: readonly (readonly string[])[] = [[]],
): number => {
  if (!threadId || !accountId || !folderId) return 0
  const isOfOneMailbox = isMailboxScopedFolderId(folderId) ? 1 : 0
  const findReturning = (excluding: readonly string[]) =>
    store.all<{ id: string; date: string | null; isThere: number }>(RETURNING_MEMBERS_SQL, {
      thread: threadId,
      account: accountId,
      folder: folderId,
      isOfOneMailbox,
      excluding: JSON.stringify(excluding),
    })
  const returning = placesApart
    .values()
    .map(findReturning)
    .find(found => found.length > 0)
  const members = (returning ?? []).map(({ id, date, isThere }) => ({
    emailId: id,
    dateTs: dateTs ?? (parseDateMs(date) || store.now()),
    isThere: isThere === 1,
  }))
  writeAndUpdateCounts(
    store,
    members.map(({ emailId }) => emailId),
    () => placeInFolder(store, accountId, folderId, members),
  )
  return members.filter(({ isThere }) => !isThere).length
}
