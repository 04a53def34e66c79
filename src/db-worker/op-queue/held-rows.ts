// Releases changes that wait so that the user can still undo them, and updates a waiting send after its
// draft was saved.

import { waitErrorForProvider } from '#shared/mail/provider-wait.ts'
import { isRecord } from '#shared/outside-values.ts'
import type { ComposeEmailData } from '#shared/types/compose.ts'
import type { QueuedOp } from '#shared/types/op-queue.ts'
import { OP_TYPES } from '../mail-store/core/op-types-sql.ts'
import type { StoreContext } from '../mail-store/core/store-context.ts'
import { storedValue } from '../mail-store/core/stored-json.ts'
import { inTransaction } from '../transaction.ts'
import { showDraftOfSend } from './draft-of-send.ts'
import { readQueueClock } from './queue-clock.ts'
import { QUEUED_OP_COLUMNS } from './queued-ops.ts'

/** What the save of a message's draft has returned. Null removes a value. */
export type SendRevision = Readonly<{
  emailId?: string | null
  originalMessageId?: string | null
  draftId?: string | null
  draftRevision?: string | null
  /** Attachments with their ids in the server's draft. */
  attachments?: ComposeEmailData['attachments']
}>

const REVISION_KEYS = ['emailId', 'originalMessageId', 'draftId', 'draftRevision', 'attachments'] as const

type Payload = Readonly<Record<string, unknown>>

/** Returns undefined when the payload contains no message. */
const withComposeData = (payload: unknown, changes: Payload): Payload | undefined => {
  if (!isRecord(payload) || !isRecord(payload.apply) || !isRecord(payload.apply.composeData)) return undefined
  return {
    ...payload,
    apply: { ...payload.apply, composeData: { ...payload.apply.composeData, ...changes } },
  }
}

export const heldRows = (store: StoreContext) => {
  const release = (condition: string, accountId: string | null, ...values: readonly string[]): number =>
    store.run(
      `UPDATE op_queue SET next_retry_at = NULL
      WHERE status = 'queued' AND ${condition} AND next_retry_at > ? AND account_id = ifnull(?, account_id)`,
      ...values,
      readQueueClock(store),
      accountId,
    )

  /** Returns undefined when there is no such send. */
  const readSendRow = (opId: string) =>
    store.get<{ payload_json: string }>(
      `SELECT payload_json FROM op_queue WHERE id = ? AND op_type = 'send'`,
      opId,
    )

  return {
    /**
     * Releases held sends of an account, or of all accounts. Also those that wait for another attempt: a
     * message that the user has sent leaves before the application closes.
     */
    releaseHeldSends: (accountId: string | null = null): number => release(`op_type = 'send'`, accountId),

    /**
     * Releases held removals, and the reads of whole folders that wait behind them. Leaves out those that
     * have failed: they would all run into the provider that has just refused them.
     */
    releaseHeldRemovals: (accountId: string | null = null): number =>
      release(`op_type IN (${OP_TYPES.held}, 'mark-folder-read') AND attempt_count = 0`, accountId),

    releaseHeldMoves: (accountId: string, targetFolderId: string): number =>
      release(
        `op_type IN (${OP_TYPES.moves}) AND attempt_count = 0
          AND iif(json_valid(payload_json), payload_json ->> '$.apply.targetFolderId', NULL) = ?`,
        accountId,
        targetFolderId,
      ),

    /**
     * Releases changes for IMAP servers, which this device contacts directly, once they can be reached
     * again.
     */
    releaseImapChanges: (accountId: string | null = null): number =>
      release(`last_error = '${waitErrorForProvider('imap')}'`, accountId),

    /**
     * Makes the next attempt continue with this draft, also after a restart. Returns false when there is no
     * message to change.
     */
    stampSendRevision: (opId: string, patch: SendRevision): boolean =>
      inTransaction(store.connection, () => {
        const given = REVISION_KEYS.filter(key => key in patch)
        const changes = Object.fromEntries(given.map(key => [key, patch[key] ?? undefined]))
        const payload = withComposeData(storedValue(readSendRow(opId)?.payload_json), changes)
        if (!payload) return false
        store.run('UPDATE op_queue SET payload_json = ? WHERE id = ?', JSON.stringify(payload), opId)
        return true
      }),

    /** Assigns the draft that was created for a message which had none. */
    attachOpEmailId: (opId: string, emailId: string): boolean =>
      inTransaction(store.connection, () => {
        const row = readSendRow(opId)
        if (!row) return false
        const stored = storedValue(row.payload_json)
        const payload = withComposeData(stored, { emailId }) ?? (isRecord(stored) ? stored : { apply: {} })
        store.run(
          'UPDATE op_queue SET email_id = ?, payload_json = ? WHERE id = ?',
          emailId,
          JSON.stringify(payload),
          opId,
        )
        return true
      }),

    /** Deletes a send that still waits. Returns null when the message has already left. */
    discardQueuedSend: (opId: string): QueuedOp | null =>
      inTransaction(store.connection, () => {
        const send = store.get<QueuedOp>(
          `DELETE FROM op_queue WHERE id = ? AND status = 'queued' AND op_type = 'send' RETURNING ${QUEUED_OP_COLUMNS}`,
          opId,
        )
        if (send) showDraftOfSend(store, send)
        return send ?? null
      }),
  }
}
