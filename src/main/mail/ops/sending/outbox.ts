// Shows the queue to the user: what waits or has failed, to be tried again or taken back.

import { filledText } from '#shared/read-fields.ts'
import type { ComposeEmailData } from '#shared/types/compose.ts'
import {
  ACCOUNT_DISCONNECTED,
  isMaybeApplied,
  type OutboxEntry,
  type QueuedOp,
} from '#shared/types/op-queue.ts'
import type { OpsCacheBridge } from '../cache-bridge.ts'
import { _afterDiscard } from '../commit/discard.ts'
import { composeDataOf, formerTextsOf } from '../op-payload.ts'
import type { OpsContext, OpsRun } from '../ops-context.ts'
import { _wakeAccount } from '../queue-access.ts'
import { coalesceKey } from '../worker/batch-key.ts'
import { draftOfSend, mayHaveLeft, maySentCopyReplaceDraft } from './failed-send.ts'
import { storeDraftSaveNow, turnSendIntoDraft } from './queued-drafts.ts'
import { hideDraft } from './send.ts'

/** Lists changes of every status, oldest first. */
export const listOutbox = async ({ run }: OpsContext, accountId?: string): Promise<readonly OutboxEntry[]> =>
  run ? (await run.opQueueStorage.listOutbox(accountId)).map(op => _buildOutboxEntry(run, op)) : []

/** Tries a failed change again. False when it has not failed for good. */
export const retryDead = async (context: OpsContext, opId: string): Promise<boolean> => {
  const { run } = context
  const op = await run?.opQueueStorage.getById(opId)
  if (!run || op?.status !== 'dead') return false
  if (op.opType === 'send') await hideFailedDraft(context, run, op)
  if (!(await run.opQueueStorage.resetDead(opId))) return false
  _wakeAccount(context, op.accountId)
  return true
}

/**
 * Hides the draft of a failed message before the worker can take the message, because the draft could be sent as well.
 * A Sent copy that has come since stays.
 */
const hideFailedDraft = async (context: OpsContext, run: OpsRun, op: QueuedOp): Promise<void> => {
  const { emailId } = op
  const data = composeDataOf(op)
  if (!data || !emailId) return
  if (await run.cache?.isSendConfirmed(emailId)) await run.cache?.clearSendFailedMark(emailId, op.accountId)
  else await hideDraft(context, run, { ...data, emailId })
}

/**
 * Undoes a send that is held. False when the worker has taken the message already. When it fails, the message still
 * leaves.
 */
export const discardHeldSend = async (context: OpsContext, opId: string): Promise<boolean> => {
  const { run, log } = context
  const op = await run?.opQueueStorage.getById(opId)
  if (!run || !op) return false
  if (op.opType !== 'send') {
    log.warn('discardHeldSend refused reason:not_a_send', { opId, opType: op.opType })
    return false
  }
  if (await takeBackQueuedSend(context, run, op)) return true
  log.info('discardHeldSend too_late', { opId, status: op.status })
  return false
}

/** Discards a change of any status; a request that is on its way goes on. Returns whether there was such a change. */
export const discardOp = async (context: OpsContext, opId: string): Promise<boolean> => {
  const { run } = context
  const op = await run?.opQueueStorage.getById(opId)
  if (!run || !op) return false
  const isWaitingSend = op.opType === 'send' && op.status === 'queued'
  // A send that was claimed meanwhile is discarded by its new status.
  if (isWaitingSend) return (await takeBackQueuedSend(context, run, op)) || discardOp(context, opId)
  const discarded = await (op.opType === 'send' && op.status === 'dead'
    ? abandonSend(context, run, op)
    : run.opQueueStorage.remove(opId))
  if (discarded) await _afterDiscard(context, op)
  return discarded
}

const takeBackQueuedSend = async (context: OpsContext, run: OpsRun, op: QueuedOp): Promise<boolean> => {
  const data = findTextToKeep(run, op)
  const send = await (data
    ? turnSendIntoDraft(context, run, { id: op.id, status: 'queued' }, data)
    : run.opQueueStorage.discardQueuedSend(op.id))
  if (send) await _afterDiscard(context, send)
  return send !== null
}

/**
 * Discards a failed send. One that has ended with its worker has not given its text back yet, so that happens first.
 */
const abandonSend = async (context: OpsContext, run: OpsRun, op: QueuedOp): Promise<boolean> => {
  const { cache, opQueueStorage } = run
  const { emailId, accountId } = op
  const data = findTextToKeep(run, op)
  if (data && (!emailId || (await hasLostDraft(run, emailId, op)))) {
    // The process may have ended when the draft was marked as failed and this row did not know it yet.
    await cache?.clearSendFailedMark(op.id, accountId)
    return (await turnSendIntoDraft(context, run, op, data)) !== null
  }
  if (
    data &&
    emailId &&
    cache &&
    !maySentCopyReplaceDraft(op) &&
    (await isStillDraft(cache, emailId, accountId))
  ) {
    await cache.restoreDraftContentFromSend(data, emailId, op.createdAt, formerTextsOf(op))
    await cache.clearSendingMark(emailId, accountId)
    await cache.clearSendFailedMark(emailId, accountId)
    const isRemoved = await opQueueStorage.remove(op.id)
    const unsaved = isRemoved && !mayHaveLeft(op) && (await cache.readUnsavedDraft(emailId))
    if (unsaved) await storeDraftSaveNow(context, { ...data, ...unsaved, emailId })
    return isRemoved
  }
  return opQueueStorage.remove(op.id)
}

/** Returns null for a damaged row, and for an account that has been removed. */
const findTextToKeep = ({ cache }: OpsRun, send: QueuedOp): ComposeEmailData | null =>
  cache?.resolveAccountEmail(send.accountId) === null ? null : draftOfSend(send)

/**
 * Whether the draft is gone, because its account was removed, with all that was cached of it, and then added again. A
 * Sent copy can have the draft's id.
 */
const hasLostDraft = async (
  { cache }: OpsRun,
  emailId: string,
  { accountId, lastError }: QueuedOp,
): Promise<boolean> =>
  lastError === ACCOUNT_DISCONNECTED &&
  cache !== undefined &&
  !(await cache.isSendConfirmed(emailId)) &&
  !(await cache.listFolderIdsForEmails(accountId, [emailId])).get(emailId)?.length

/**
 * Whether the draft was neither discarded nor sent since. The mark of the failure stays on a Sent copy that has the
 * draft's id.
 */
const isStillDraft = async (cache: OpsCacheBridge, emailId: string, accountId: string): Promise<boolean> => {
  const folderIds = (await cache.listFolderIdsForEmails(accountId, [emailId])).get(emailId) ?? []
  const sentId = cache.resolveWellKnownFolderId(accountId, 'sent')
  const isFiled = folderIds.length > 0 && !(sentId && folderIds.includes(sentId))
  return isFiled && !(await cache.isSendConfirmed(emailId))
}

const _buildOutboxEntry = ({ cache }: OpsRun, op: QueuedOp): OutboxEntry => {
  const { payloadJson, ...row } = op
  const data = op.opType === 'send' ? composeDataOf(op) : null
  return {
    ...row,
    accountEmail: cache?.resolveAccountEmail(op.accountId) ?? '',
    errorClass: null,
    coalesceKey: coalesceKey(op),
    ...(data && {
      subject: filledText(data.subject),
      from: filledText(data.accountEmail),
      fromIdentitySource: data.fromIdentitySource,
      groupKind: data.groupKind,
      attemptedFromAddress: data.fromAddress ?? null,
      mayHaveLeft: isMaybeApplied(op),
    }),
  }
}
