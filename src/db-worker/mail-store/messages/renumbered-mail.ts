// Handles IMAP folders that the server has renumbered. It then lists each message under another id, and the
// former ones disappear. Ids of one folder start alike: "imap:v2:FOLDER:UIDVALIDITY:UID".

import { OP_TYPES } from '../core/op-types-sql.ts'
import { OVERLAY_PENDING_STATUSES } from '../core/overlay-sql.ts'
import { SERVER_SIDE_IMAP_ID } from '../core/record-fields.ts'
import type { StoreContext } from '../core/store-context.ts'
import { writeAndUpdateCounts } from '../folders/folder-counters.ts'
import { _confirmImapMoveInCurrentTransaction, removeEmailRow } from './key-renames.ts'

/**
 * Selects waiting changes to a message. Text that the user has written is left out, since it is stored apart
 * from the server's message.
 */
const HAS_CHANGE_SQL = `
  SELECT 1 FROM op_queue live WHERE live.email_id = ? AND live.status IN (${OVERLAY_PENDING_STATUSES})
    AND live.op_type NOT IN (${OP_TYPES.withMessage})`

/** Selects messages of the folder that have other numbers. In the order of the ids ";" follows ":". */
const RENUMBERED_SQL = `
  SELECT 1 FROM email_folders
  WHERE email_id > :folder || ':' AND email_id < :folder || ';'
    AND NOT (email_id > :numbers || ':' AND email_id < :numbers || ';') LIMIT 1`

const PRESENT_SQL = `
  SELECT present.id, place.account_id, place.folder_id FROM emails former
  CROSS JOIN emails present ON present.message_id = former.message_id
  CROSS JOIN email_folders place ON place.account_id = former.account_id AND place.email_id = present.id
  WHERE former.id = :id AND present.id > :folder || ':' AND present.id < :folder || ';'
    AND NOT (present.id > :numbers || ':' AND present.id < :numbers || ';')`

/** Selects a message that can be deleted. Unsent text stays, since it may have no other copy. */
const HAS_NO_USE_SQL = `
  SELECT 1 FROM emails WHERE id = :id AND is_draft = 0 AND draft_state IS NULL
    AND NOT EXISTS (SELECT 1 FROM email_folders WHERE email_id = :id)
    AND NOT EXISTS (SELECT 1 FROM op_queue WHERE email_id = :id)`

/**
 * Deletes a message that was kept only for a change, after that has left the queue. When it has failed, or
 * was accepted too late, the message still has its former id and is in no folder: no listing would remove
 * it, and a search would find it beside the present one.
 */
export const deleteKeptForChange = (store: StoreContext, emailId: string): void => {
  if (!emailId.startsWith(SERVER_SIDE_IMAP_ID) || !store.get(HAS_NO_USE_SQL, { id: emailId })) return
  // Only when the folder was renumbered: a snoozed message is in no folder either.
  if (store.get(RENUMBERED_SQL, prefixesOf(emailId))) removeEmailRow(store, emailId)
}

export const renumberedMail = (store: StoreContext) => ({
  /**
   * Whether to keep a message because a change is waiting for it and it has only got another id. If the
   * message with the new id is listed already, both are merged. Until then it has to stay: the change finds
   * it on the server by its Message-ID.
   */
  keepForChange(emailId: string): boolean {
    if (!emailId.startsWith(SERVER_SIDE_IMAP_ID) || !store.get(HAS_CHANGE_SQL, emailId)) return false
    const ids = prefixesOf(emailId)
    if (!store.get(RENUMBERED_SQL, ids)) return false
    const [present, ...others] = store.all<{ id: string; account_id: string; folder_id: string }>(
      PRESENT_SQL,
      {
        ...ids,
        id: emailId,
      },
    )
    // Merges only with a single match: mail that also came by a mailing list is there twice.
    if (present && others.length === 0)
      writeAndUpdateCounts(store, [emailId, present.id], () =>
        _confirmImapMoveInCurrentTransaction(
          store,
          emailId,
          present.id,
          present.account_id,
          present.folder_id,
        ),
      )
    return true
  },
})

const prefixesOf = (emailId: string) => {
  const numbers = emailId.slice(0, emailId.lastIndexOf(':'))
  return { numbers, folder: numbers.slice(0, numbers.lastIndexOf(':')) }
}
