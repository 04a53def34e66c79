// A server may number an IMAP folder anew. It then lists each message under another id, and the former ones go. Ids of one
// folder begin alike: "imap:v2:FOLDER:UIDVALIDITY:UID".

import { OP_TYPES } from '../core/op-types-sql.ts'
import { OVERLAY_PENDING_STATUSES } from '../core/overlay-sql.ts'
import { SERVER_SIDE_IMAP_ID } from '../core/record-fields.ts'
import type { StoreContext } from '../core/store-context.ts'
import { countedWrite } from '../folders/folder-counters.ts'
import { _confirmImapMoveInCurrentTransaction, removeEmailRow } from './key-renames.ts'

/** What the user has written waits apart from the server's record of it. */
const HAS_CHANGE_SQL = `
  SELECT 1 FROM op_queue live WHERE live.email_id = ? AND live.status IN (${OVERLAY_PENDING_STATUSES})
    AND live.op_type NOT IN (${OP_TYPES.withMessage})`

/** ";" follows ":" in the order of the ids. */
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

/** Unsent text may have no other copy. */
const HAS_NO_USE_SQL = `
  SELECT 1 FROM emails WHERE id = :id AND is_draft = 0 AND draft_state IS NULL
    AND NOT EXISTS (SELECT 1 FROM email_folders WHERE email_id = :id)
    AND NOT EXISTS (SELECT 1 FROM op_queue WHERE email_id = :id)`

/**
 * Once a change has left the queue. When it has failed, or was accepted too late, the message that stayed for it still has
 * its former id, and lies in no folder: no listing would remove it, and a search would find it beside the present one.
 */
export const deleteKeptForChange = (store: StoreContext, emailId: string): void => {
  if (!emailId.startsWith(SERVER_SIDE_IMAP_ID) || !store.get(HAS_NO_USE_SQL, { id: emailId })) return
  // A snoozed message lies in no folder either.
  if (store.get(RENUMBERED_SQL, prefixesOf(emailId))) removeEmailRow(store, emailId)
}

export const renumberedMail = (store: StoreContext) => ({
  /**
   * Whether a change waits for a message that has only got another id. The message then becomes the one with that id. As
   * long as it is not listed, it has to stay: the change finds it on the server by its Message-ID.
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
    // What also came by a mailing list lies there twice.
    if (present && others.length === 0)
      countedWrite(store, [emailId, present.id], () =>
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
