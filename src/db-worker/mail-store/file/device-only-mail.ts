// Finds mail that exists only on this device and would be lost if the file were deleted.

import { isLocalImapSentCopy } from '#shared/mail/local-imap-rows.ts'
import type { EmailRow } from '#shared/types/email.ts'
import { type EmailBodyRow, type EmailTableRow, rowToEmail } from '../core/email-record.ts'
import { OVERLAY_PENDING_STATUSES } from '../core/overlay-sql.ts'
import { IS_LOCAL_IMAP_ROW } from '../core/query-conditions.ts'
import type { StoreContext } from '../core/store-context.ts'
import { readFoldersByEmail } from '../folders/folder-membership.ts'

// Excludes what a removed account has left: it is on no screen, and nobody could finish it.
const IS_OF_ACCOUNT = 'account_id IN (SELECT id FROM accounts)'
const REACHABLE_DRAFTS = `draft_pending WHERE ${IS_OF_ACCOUNT} OR email_id IN (SELECT id FROM emails)`

const UNSENT_WORK = [
  ['waiting_change', `op_queue WHERE status IN (${OVERLAY_PENDING_STATUSES})`],
  ['failed_send', `op_queue WHERE op_type = 'send' AND status = 'dead' AND ${IS_OF_ACCOUNT}`],
  ['failed_send', `emails WHERE draft_state = 'send_failed'`],
  ['pending_draft', REACHABLE_DRAFTS],
  ['local_draft', `emails WHERE is_draft = 1 AND ${IS_LOCAL_IMAP_ROW} AND draft_state IS NOT 'discarded'`],
] as const

type UnsentWork = (typeof UNSENT_WORK)[number][0]

/** Returns messages with their bodies. */
const readLocalRows = (store: StoreContext, condition: string, accountId?: string): readonly EmailRow[] =>
  store
    .all<EmailTableRow & EmailBodyRow>(
      `SELECT emails.*, html_body, text_body FROM emails LEFT JOIN email_bodies ON email_id = id
      WHERE ${IS_LOCAL_IMAP_ROW} AND ${condition}`,
      ...(accountId === undefined ? [] : [accountId]),
    )
    .map(row => rowToEmail(row, row))

export const deviceOnlyMail = (store: StoreContext) => ({
  /** Returns the first kind of unsent work that exists in any account. */
  findUnsentWork: (): UnsentWork | null =>
    UNSENT_WORK.find(([, rows]) => store.get(`SELECT 1 FROM ${rows} LIMIT 1`))?.[0] ?? null,

  /**
   * Whether there are drafts that could not be saved, or drafts and sent mail of an IMAP account that only
   * this device has.
   */
  hasOwnMail: (accountId: string): boolean =>
    store.get(
      `SELECT 1 FROM draft_pending WHERE account_id = :account
      UNION ALL SELECT 1 FROM emails WHERE account_id = :account AND ${IS_LOCAL_IMAP_ROW} LIMIT 1`,
      { account: accountId },
    ) !== undefined,

  /** Lists the drafts that an IMAP account has only here, with their bodies. */
  listLocalDrafts: (accountId: string): readonly EmailRow[] =>
    readLocalRows(
      store,
      `is_draft = 1 AND draft_state IS NOT 'discarded' AND draft_state IS NOT 'sending' AND account_id = ?`,
      accountId,
    ),

  /** Lists copies of sent mail that only this device has, with their bodies and folders. */
  listLocalSentCopies: (): readonly EmailRow[] =>
    readLocalRows(store, 'is_draft = 0')
      .filter(isLocalImapSentCopy)
      .map(email => ({
        ...email,
        folders: readFoldersByEmail(store, email.accountId, [email.id]).get(email.id) ?? [],
      })),
})
