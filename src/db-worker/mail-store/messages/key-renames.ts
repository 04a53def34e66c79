// Changes the ids of messages: a draft gets another one when a server stores it for the first time, IMAP
// mail whenever it moves. Folders and body follow the message automatically. Its search entry, unsaved text
// and waiting changes are updated here, in the same transaction.

import { isImapAccountId } from '#shared/mail/account-ids.ts'
import { isUniqueConstraintError, mergeExtrasJson, rowToEmail } from '../core/email-record.ts'
import { OP_TYPES } from '../core/op-types-sql.ts'
import type { StoreContext } from '../core/store-context.ts'
import { writeAndUpdateCounts } from '../folders/folder-counters.ts'
import { _writeFolderMembership } from '../folders/folder-membership.ts'
import { reindexEmail } from '../search/full-text-index.ts'
import { hasWaitingSave } from './pending-drafts.ts'
import { storedEmailRow } from './row-write.ts'

/** A message that was being sent and whose sent copy has arrived. */
export type SendConfirmCandidate = Readonly<{
  id: string
  accountId: string
  messageId: string | null
  /** ISO text. */
  sendingSince: string | null
  /** Null when the message itself has become the copy. */
  sentRowId: string | null
}>

/** Selects these messages. Message-IDs are stored with and without angle brackets. */
const SEND_CONFIRM_SQL = `
  SELECT e.id, e.account_id AS accountId, e.message_id AS messageId, e.sending_since AS sendingSince, NULL AS sentRowId
  FROM emails e INDEXED BY idx_emails_sending WHERE e.draft_state = 'sending' AND e.is_draft = 0
  UNION ALL
  SELECT e.id, e.account_id, e.message_id, e.sending_since, sent.id
  FROM emails e INDEXED BY idx_emails_sending CROSS JOIN emails sent
    ON sent.message_id IN (trim(e.message_id, ' <>'), '<' || trim(e.message_id, ' <>') || '>')
  WHERE e.draft_state = 'sending' AND trim(e.message_id, ' <>') <> ''
    AND sent.account_id = e.account_id AND sent.id <> e.id AND sent.is_draft = 0`

const createFormerIds = () => new Set<string>()

/**
 * Whether the id was replaced by another one. No server gives an id twice, so only an outdated answer can
 * still name it.
 */
export const isFormerId = (store: StoreContext, emailId: string): boolean =>
  store.memory(createFormerIds).has(emailId)

const recordFormerId = (store: StoreContext, oldId: string, newId: string): void => {
  const ids = store.memory(createFormerIds)
  ids.add(oldId)
  ids.delete(newId)
}

export const keyRenames = (store: StoreContext) => ({
  /**
   * Finds the newest message of a draft. Two are cached while a server has not yet reported that the former
   * one is gone.
   */
  findMessageOfDraft(accountId: string, draftId: string): string | null {
    const message = store.get<{ id: string }>(
      `SELECT id FROM emails WHERE account_id = ? AND is_draft = 1 AND draft_id = ? ORDER BY date DESC LIMIT 1`,
      accountId,
      draftId,
    )
    return message?.id ?? null
  },

  listSendConfirmCandidates: (): readonly SendConfirmCandidate[] =>
    store.all<SendConfirmCandidate>(SEND_CONFIRM_SQL),

  /**
   * Completes a save that the server has confirmed: the draft gets the server's id, and its unsaved text is
   * deleted. If this fails the text stays, and the draft opens with it. Returns whether the draft still
   * existed.
   */
  confirmDraftUpsert(oldId: string | null, newId: string, draftId: string | null): boolean {
    if (!newId) return false
    const ids = oldId && oldId !== newId ? [oldId, newId] : [newId]
    const confirm = (rename: () => boolean): boolean =>
      writeAndUpdateCounts(store, ids, () => {
        const isThere = rename()
        // Marks what the synchronisation has read before this time as older than the save.
        store.run('UPDATE emails SET cached_at = ? WHERE id = ?', new Date(store.now()).toISOString(), newId)
        if (draftId) {
          store.run('UPDATE emails SET draft_id = :draft WHERE id = :id AND draft_id IS NOT :draft', {
            draft: draftId,
            id: newId,
          })
        }
        // Keeps the unsaved text if a newer save is waiting, since that is not confirmed yet.
        if (!hasWaitingSave(store, newId))
          store.run('DELETE FROM draft_pending WHERE email_id IN (?, ?)', oldId, newId)
        return isThere
      })
    if (!oldId || oldId === newId) return confirm(() => true)

    try {
      return confirm(() => _renameEmailKeyDirect(store, oldId, newId))
    } catch (error) {
      if (!isUniqueConstraintError(error)) throw error
      store.log.warn('[OfflineCache] confirmDraftUpsert merge — sync raced ahead', { old: oldId, new: newId })
      return confirm(() => _renameEmailKeyMerge(store, oldId, newId))
    }
  },

  /** Returns false when there is nothing to carry over. The old message is then useless. */
  confirmImapMove(oldId: string, newId: string, accountId: string, folderId: string): boolean {
    if (!oldId || !newId || oldId === newId || !folderId || !isImapAccountId(accountId)) return false
    return writeAndUpdateCounts(store, [oldId, newId], () =>
      _confirmImapMoveInCurrentTransaction(store, oldId, newId, accountId, folderId),
    )
  },
})

/** Returns whether the message existed. Throws when the new id is taken. */
export const _renameEmailKeyDirect = (store: StoreContext, oldId: string, newId: string): boolean => {
  const changes = store.run('UPDATE emails SET id = ? WHERE id = ?', newId, oldId)
  // Also without the message: its deletion elsewhere may have been heard of while a save was creating it again.
  for (const table of ['draft_pending', 'op_queue']) renameEmailIdInTable(store, table, oldId, newId)
  if (changes === 0) return false
  recordFormerId(store, oldId, newId)
  store.run(
    `UPDATE email_fts SET email_id = :id WHERE rowid = (SELECT emails.rowid FROM emails WHERE emails.id = :id)`,
    { id: newId },
  )
  return true
}

const renameEmailIdInTable = (store: StoreContext, table: string, oldId: string, newId: string): void => {
  store.run(`UPDATE OR REPLACE ${table} SET email_id = ? WHERE email_id = ?`, newId, oldId)
}

/**
 * Merges the message into the one that already has the new id, which the server has written. Often only its
 * headers are here yet, so without a network it would open empty.
 */
export const _renameEmailKeyMerge = (store: StoreContext, oldId: string, newId: string): boolean => {
  const old = storedEmailRow(store, oldId)
  const provided = storedEmailRow(store, newId)
  if (!provided) return false
  recordFormerId(store, oldId, newId)
  copyBodyIfMissing(store, oldId, newId)
  reindexEmail(store, provided)
  if (old?.draft_state === 'sending') {
    store.run(
      `UPDATE emails SET draft_state = 'sending', sending_since = ? WHERE id = ? AND draft_state IS NULL`,
      old.sending_since,
      newId,
    )
  }
  store.run('DELETE FROM draft_pending WHERE email_id = ?', newId)
  for (const table of ['draft_pending', 'op_queue']) renameEmailIdInTable(store, table, oldId, newId)
  return removeEmailRow(store, oldId)
}

/** Deletes the message with its body, folders and search entry. */
export const removeEmailRow = (store: StoreContext, emailId: string): boolean => {
  store.run(
    'DELETE FROM email_fts WHERE rowid = (SELECT emails.rowid FROM emails WHERE emails.id = ?)',
    emailId,
  )
  return store.run('DELETE FROM emails WHERE id = ?', emailId) > 0
}

export const _confirmImapMoveInCurrentTransaction = (
  store: StoreContext,
  oldId: string,
  newId: string,
  accountId: string,
  folderId: string,
): boolean => {
  const old = storedEmailRow(store, oldId)
  const provided = storedEmailRow(store, newId)
  if (old?.account_id !== accountId) return false
  if (provided && provided.account_id !== accountId) return false
  renameImapOrigin(store, accountId, oldId, newId)
  if (!provided) {
    if (!_renameEmailKeyDirect(store, oldId, newId)) return false
    _renamePhysicalImapThreadId(store, accountId, old.thread_id, oldId, newId)
    _writeFolderMembership(store, newId, accountId, [folderId], old.date)
    return true
  }
  store.run(
    'UPDATE emails SET extras_json = ? WHERE id = ?',
    mergeExtrasJson(old.extras_json, rowToEmail(provided)),
    newId,
  )
  _renamePhysicalImapThreadId(store, accountId, old.thread_id, oldId, newId)
  if (!_renameEmailKeyMerge(store, oldId, newId)) return false
  _writeFolderMembership(store, newId, accountId, [folderId], provided.date)
  return true
}

/**
 * Updates references to the old id in drafts and waiting sends: the files of a quoted message come from
 * there, and a reply's place in the conversation.
 */
const renameImapOrigin = (store: StoreContext, accountId: string, oldId: string, newId: string): void => {
  store.run(
    'UPDATE emails SET reply_to_message_id = ? WHERE account_id = ? AND is_draft = 1 AND reply_to_message_id = ?',
    newId,
    accountId,
    oldId,
  )
  const ids = { account: accountId, old: JSON.stringify(oldId), new: JSON.stringify(newId) }
  store.run(
    `UPDATE emails SET extras_json = replace(extras_json, :old, :new)
    WHERE account_id = :account AND is_draft = 1 AND instr(extras_json, :old) > 0`,
    ids,
  )
  store.run(
    `UPDATE draft_pending SET payload_json = replace(payload_json, :old, :new)
    WHERE account_id = :account AND instr(payload_json, :old) > 0`,
    ids,
  )
  store.run(
    `UPDATE op_queue SET payload_json = replace(payload_json, :old, :new)
    WHERE account_id = :account AND op_type IN (${OP_TYPES.withMessage}) AND instr(payload_json, :old) > 0`,
    ids,
  )
}

/** Copies the body to a message that has none. */
const copyBodyIfMissing = (store: StoreContext, fromId: string, toId: string): void => {
  const changes = store.run(
    `INSERT INTO email_bodies (email_id, html_body, text_body, fetched_at)
    SELECT :to, html_body, text_body, fetched_at FROM email_bodies
    WHERE email_id = :from AND (html_body <> '' OR text_body <> '')
      AND NOT EXISTS (SELECT 1 FROM emails WHERE id = :to AND has_full_body = 1)
    ON CONFLICT (email_id) DO UPDATE SET
      html_body = excluded.html_body, text_body = excluded.text_body, fetched_at = excluded.fetched_at
    WHERE ifnull(html_body, '') = '' AND ifnull(text_body, '') = ''`,
    { from: fromId, to: toId },
  )
  if (changes > 0) store.run('UPDATE emails SET has_full_body = 1 WHERE id = ?', toId)
}

/**
 * Renames the conversation of a message without any Message-ID. It is a conversation of its own, with the
 * message's id.
 */
export const _renamePhysicalImapThreadId = (
  store: StoreContext,
  accountId: string,
  threadId: string | null,
  oldId: string,
  newId: string,
): void => {
  if (threadId !== oldId) return
  const values = { account: accountId, old: oldId, new: newId }
  const isOld = 'account_id = :account AND thread_id = :old'
  store.run(
    `UPDATE op_queue SET payload_json = json_set(payload_json, '$.apply.threadId', :new)
    WHERE account_id = :account AND op_type IN (${OP_TYPES.ofThreads})
      AND CASE WHEN json_valid(payload_json) THEN json_extract(payload_json, '$.apply.threadId') = :old END`,
    values,
  )
  for (const table of ['emails', 'op_queue']) {
    store.run(`UPDATE ${table} SET thread_id = :new WHERE ${isOld}`, values)
  }
  // Keeps a snooze that the new conversation already has.
  store.run(`UPDATE OR IGNORE thread_snooze SET thread_id = :new WHERE ${isOld}`, values)
  store.run(`DELETE FROM thread_snooze WHERE ${isOld}`, { account: accountId, old: oldId })
}
