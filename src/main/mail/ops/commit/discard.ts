// Cleans up after the user has dropped a change. That is a choice and no refusal, so nothing is marked as failed.

import { trackingService } from '#main/foundation/tracking/service.ts'
import { providerKindFromAccountId } from '#shared/mail/account-ids.ts'
import { filledText } from '#shared/read-fields.ts'
import type { QueuedOp } from '#shared/types/op-queue.ts'
import { FOLDER_OP_TYPES, THREAD_OP_TYPES } from '../op-families.ts'
import { parsePayload } from '../op-payload.ts'
import type { OpsContext } from '../ops-context.ts'
import { callListener, tryOrWarn } from '../queue-log.ts'
import { type CacheWriter, leasedCache } from './cache-writer.ts'
import { trackDiscard } from './result-telemetry.ts'
import { rollBackNotSpam } from './rollbacks.ts'
import { refreshAfter } from './side-effects.ts'

/** Must be given the row as it was before its deletion. Never fails. */
export const _afterDiscard = async (context: OpsContext, op: QueuedOp): Promise<void> => {
  // Both calls come before the cache check, so a discard is reported and the summary told even
  // when there is no run or the run has no cache.
  trackDiscard(context, op)
  context.summary.noteChange()
  const cache = context.run?.cache
  if (!cache) return
  await tryOrWarn(
    error => context.log.warn('discardOp side-effect failed', { opId: op.id, type: op.opType, msg: error }),
    () => {
      // A payload that cannot be parsed becomes an empty one, so the clean-up that depends only on
      // the op's type, status and message id still takes place.
      const payload = parsePayload(op) ?? { apply: {} }
      return _discardSideEffects({
        context,
        cache,
        op,
        payload,
        lease: cache.captureAccountLease(op.accountId),
      })
    },
  )
}

/**
 * Picks one clean-up by the op's type, and by its status where that matters. Folder and
 * conversation changes come first because they need not name a single message, while everything
 * after the `emailId` check does.
 */
const _discardSideEffects = async (writer: CacheWriter): Promise<void> => {
  const { cache, op, payload } = writer
  const { opType, emailId, status } = op
  if (opType === 'mark-folder-read')
    return cache.emitFolderRefresh(op.accountId, filledText(payload.apply.folderId) ?? null)
  if (THREAD_OP_TYPES.has(opType)) return refreshAfter(writer)
  if (!emailId) return
  if (opType === 'send') return clearSendMarks(writer, emailId)
  // When the row is damaged, the local draft is the only readable copy.
  if (opType === 'draft-upsert' && parsePayload(op)) return removeUnsavedDraft(writer, emailId)
  // The server still carries out a change that is running or confirmed.
  if (status === 'queued' || status === 'dead') await rollBackNotSpam(writer)
  // Comes after the awaited rollback, so windows that read again find the message where the
  // rollback has put it.
  if (FOLDER_OP_TYPES.has(opType) || opType === 'mark-read' || opType === 'star') refreshAfter(writer)
}

/**
 * Takes away the mark that fits the state of the send: a queued one carries the sending mark, a
 * dead one the failed mark. In any other state the marks are left alone.
 */
const clearSendMarks = async (writer: CacheWriter, emailId: string): Promise<void> => {
  const { context, op } = writer
  if (op.status === 'queued')
    return tryOrWarn(
      error => context.log.warn('discard send-queued clearSendingMark failed', { opId: op.id, msg: error }),
      () => leasedCache(writer).clearSendingMark(emailId, op.accountId),
    )
  // A queued send has returned above, so only a dead one goes on to the event for abandoned mail.
  if (op.status !== 'dead') return
  await tryOrWarn(
    error => context.log.warn('abandon send clearSendFailedMark failed', { opId: op.id, msg: error }),
    () => leasedCache(writer).clearSendFailedMark(emailId, op.accountId),
  )
  const provider = providerKindFromAccountId(op.accountId) === 'outlook' ? 'outlook' : 'google'
  trackingService.track('mail_send_abandoned', { provider })
}

/**
 * Removes the local draft first and tells the listener afterwards. A removal that fails is only
 * logged, so the listener is told in either case.
 */
const removeUnsavedDraft = async (writer: CacheWriter, emailId: string): Promise<void> => {
  const { context, op } = writer
  const { accountId } = op
  await tryOrWarn(
    error => context.log.warn('discard draft-upsert removeDraft failed', { opId: op.id, msg: error }),
    () => leasedCache(writer).removeDraft(emailId, accountId),
  )
  callListener(context.log, 'onDraftSyncState', () =>
    context.run?.onDraftSyncState?.({ accountId, emailId, state: 'failed' }),
  )
}
