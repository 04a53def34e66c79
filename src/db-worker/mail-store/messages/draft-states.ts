// Tracks the state of a draft between the composer and the mail server.

import type { EmailRow } from '#shared/types/email.ts'
import { type EmailTableRow, rowToEmail } from '../core/email-record.ts'
import { IS_DRAFT_BEING_EDITED } from '../core/query-conditions.ts'
import type { StoreContext } from '../core/store-context.ts'
import { _hasPendingDraft, hasWaitingSave } from './pending-drafts.ts'

type DraftState = NonNullable<EmailRow['draftState']>

export type DraftGuard = Readonly<{
  /** For an answer of the server: the write skips a draft that the user may be editing. */
  skipsEditedDraft?: boolean
  /** For the answer to a save: the write skips a draft that has been saved again since. */
  skipsNewerSave?: boolean
}>

export const _isDraftBeingEdited = (store: StoreContext, emailId: string): boolean =>
  store.get(`SELECT 1 FROM emails e WHERE e.id = ? AND ${IS_DRAFT_BEING_EDITED}`, emailId || null) !==
  undefined

export const isSkippedDraft = (
  store: StoreContext,
  emailId: string,
  guard: DraftGuard | undefined,
): boolean =>
  (guard?.skipsEditedDraft === true && _isDraftBeingEdited(store, emailId)) ||
  (guard?.skipsNewerSave === true && (_hasPendingDraft(store, emailId) || hasWaitingSave(store, emailId)))

export const draftStates = (store: StoreContext) => {
  const clear = (emailId: string, state: DraftState): boolean =>
    store.run(
      'UPDATE emails SET draft_state = NULL, sending_since = NULL WHERE id = ? AND draft_state = ?',
      emailId || null,
      state,
    ) > 0

  return {
    isDraftBeingEdited: (emailId: string): boolean => _isDraftBeingEdited(store, emailId),

    setEmailDraftState(emailId: string, state: DraftState | null): void {
      store.run('UPDATE emails SET draft_state = ? WHERE id = ?', state, emailId || null)
    },

    /** Hides the message from all lists. */
    markEmailSending(emailId: string, sinceIso: string): void {
      store.run(
        `UPDATE emails SET draft_state = 'sending', sending_since = ? WHERE id = ?`,
        sinceIso,
        emailId || null,
      )
    },

    /**
     * Updates the time of a message that is still being sent. Its copy or bounce may have arrived meanwhile.
     */
    renewEmailSending(emailId: string, sinceIso: string): void {
      store.run(
        `UPDATE emails SET sending_since = ? WHERE id = ? AND draft_state = 'sending'`,
        sinceIso,
        emailId || null,
      )
    },

    /** Returns false when the message was not being sent. */
    clearEmailSending: (emailId: string): boolean => clear(emailId, 'sending'),

    /** Returns false when the message was not being sent, so that only the first report of its end counts. */
    failEmailSending: (emailId: string): boolean =>
      store.run(
        `UPDATE emails SET draft_state = 'send_failed' WHERE id = ? AND draft_state = 'sending'`,
        emailId || null,
      ) > 0,

    clearEmailSendFailed: (emailId: string): boolean => clear(emailId, 'send_failed'),

    /** Without an account, lists the messages of all accounts. */
    listSendingEmails(accountId: string | null): readonly EmailRow[] {
      const rows = store.all<EmailTableRow>(
        `SELECT * FROM emails INDEXED BY idx_emails_sending
        WHERE draft_state = 'sending' AND account_id = ifnull(?, account_id)`,
        accountId || null,
      )
      return rows.map(row => rowToEmail(row))
    },
  }
}
