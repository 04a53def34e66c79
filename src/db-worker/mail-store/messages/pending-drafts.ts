// Stores drafts that the server has not confirmed. While a draft has an entry here, nothing that comes from
// the server may change it.

import type { PendingDraft } from '#shared/types/compose.ts'
import { OVERLAY_PENDING_STATUSES } from '../core/overlay-sql.ts'
import type { StoreContext } from '../core/store-context.ts'
import { storedValue } from '../core/stored-json.ts'

type PendingRow = Readonly<{
  email_id: string
  account_id: string
  payload_json: string
  failed_at: string | null
  created_at: string
}>

/** Leaves out drafts whose payload cannot be read. Their rows stay. */
const draftsOf = (rows: readonly PendingRow[]): readonly PendingDraft<unknown>[] =>
  rows.flatMap(row => {
    const payload = storedValue(row.payload_json)
    if (payload === undefined) return []
    return {
      emailId: row.email_id,
      accountId: row.account_id,
      payload,
      failedAt: row.failed_at,
      createdAt: row.created_at,
    }
  })

export const pendingDrafts = (store: StoreContext) => ({
  setPendingDraft(
    emailId: string,
    accountId: string,
    payload: unknown,
    failedAt: string | null = null,
  ): void {
    if (!emailId || !accountId) return
    store.run(
      `INSERT INTO draft_pending (email_id, account_id, payload_json, failed_at, created_at)
      VALUES (?, ?, ?, ?, ?)
      ON CONFLICT (email_id) DO UPDATE SET
        account_id = excluded.account_id, payload_json = excluded.payload_json, failed_at = excluded.failed_at`,
      emailId,
      accountId,
      JSON.stringify(payload ?? null),
      failedAt,
      new Date(store.now()).toISOString(),
    )
  },

  getPendingDraft(emailId: string): PendingDraft<unknown> | null {
    const rows = store.all<PendingRow>('SELECT * FROM draft_pending WHERE email_id = ?', emailId || null)
    return draftsOf(rows)[0] ?? null
  },

  /** Returns the oldest first, as does `listFailedDrafts`. */
  listPendingDrafts(accountId: string): readonly PendingDraft<unknown>[] {
    return draftsOf(
      store.all<PendingRow>(
        'SELECT * FROM draft_pending WHERE account_id = ? ORDER BY created_at, rowid',
        accountId || null,
      ),
    )
  },

  listFailedDrafts(accountId: string): readonly PendingDraft<unknown>[] {
    return draftsOf(
      store.all<PendingRow>(
        `SELECT * FROM draft_pending WHERE account_id = ? AND failed_at IS NOT NULL ORDER BY created_at, rowid`,
        accountId || null,
      ),
    )
  },

  markPendingDraftFailed(emailId: string, failedAt: string): void {
    store.run('UPDATE draft_pending SET failed_at = ? WHERE email_id = ?', failedAt, emailId)
  },

  clearPendingDraft(emailId: string): void {
    store.run('DELETE FROM draft_pending WHERE email_id = ?', emailId)
  },

  /**
   * Marks all saves as failed, since none can be on its way at a start. Returns how many there were. Leaves
   * out text written in a draft that another program has put on an IMAP server: it stays here for good, and
   * needs no save.
   */
  promoteAllPendingToFailed(failedAt: string): number {
    return store.run(
      `UPDATE draft_pending SET failed_at = ? WHERE failed_at IS NULL AND email_id NOT GLOB 'imap:*'`,
      failedAt,
    )
  },

  hasPendingDraft: (emailId: string): boolean => _hasPendingDraft(store, emailId),

  hasQueuedDraftUpsert: (emailId: string): boolean => _hasQueuedDraftUpsert(store, emailId),
})

/** Whether a save is waiting for the server, or on its way. */
export const _hasQueuedDraftUpsert = (store: StoreContext, emailId: string): boolean =>
  store.get(
    `SELECT 1 FROM op_queue
    WHERE email_id = ? AND op_type = 'draft-upsert' AND status IN (${OVERLAY_PENDING_STATUSES})`,
    emailId || null,
  ) !== undefined

export const _hasPendingDraft = (store: StoreContext, emailId: string): boolean =>
  store.get('SELECT 1 FROM draft_pending WHERE email_id = ?', emailId || null) !== undefined

/** Whether a save is waiting. Unlike `hasQueuedDraftUpsert`, ignores one that is on its way. */
export const hasWaitingSave = (store: StoreContext, emailId: string): boolean =>
  store.get(
    `SELECT 1 FROM op_queue WHERE email_id = ? AND op_type = 'draft-upsert' AND status = 'queued'`,
    emailId || null,
  ) !== undefined
