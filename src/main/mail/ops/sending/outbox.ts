// The queue as the user sees it: what waits or has failed, to be tried again or taken back.

import { messageOf } from '#shared/outside-values.ts'
import { filledText } from '#shared/read-fields.ts'
import type { OutboxEntry, QueuedOp } from '#shared/types/op-queue.ts'
import { _afterDiscard } from '../commit/discard.ts'
import { composeDataOf } from '../op-payload.ts'
import type { OpsContext, OpsRun } from '../ops-context.ts'
import { _wakeAccount } from '../queue-access.ts'
import { coalesceKey } from '../worker/batch-key.ts'
import { queueDraftUpsert } from './draft-saves.ts'

/** Rows of every status, oldest first. */
export const listOutbox = async ({ run }: OpsContext, accountId?: string): Promise<readonly OutboxEntry[]> =>
  run ? (await run.opQueueStorage.listOutbox(accountId)).map(op => _buildOutboxEntry(run, op)) : []

/** False when the operation has not failed for good. */
export const retryDead = async (context: OpsContext, opId: string): Promise<boolean> => {
  const storage = context.run?.opQueueStorage
  const op = await storage?.getById(opId)
  if (!op || !(await storage?.resetDead(opId))) return false
  _wakeAccount(context, op.accountId)
  return true
}

/** Undo Send. False when the worker has taken the message already. */
export const discardHeldSend = async (context: OpsContext, opId: string): Promise<boolean> => {
  const { run, log } = context
  const op = await run?.opQueueStorage.getById(opId)
  if (!run || !op) return false
  if (op.opType !== 'send') {
    log.warn(`discardHeldSend refused reason:not_a_send op_id:${opId} op_type:${op.opType}`)
    return false
  }
  if (await takeBackQueuedSend(context, run, opId)) return true
  log.info(`discardHeldSend too_late op_id:${opId} status:${op.status}`)
  return false
}

/** Whatever its status: a request that is on its way goes on. Answers whether there was such an operation. */
export const discardOp = async (context: OpsContext, opId: string): Promise<boolean> => {
  const { run } = context
  if (!run) return false
  if (await takeBackQueuedSend(context, run, opId)) return true
  const op = await run.opQueueStorage.getById(opId)
  if (!op || !(await run.opQueueStorage.remove(opId))) return false
  // It has expired, or ended with its worker: no draft was made for it.
  if (op.opType === 'send' && op.status === 'dead' && !op.emailId) await keepAsDraft(context, run, op)
  await _afterDiscard(context, op)
  return true
}

const takeBackQueuedSend = async (context: OpsContext, run: OpsRun, opId: string): Promise<boolean> => {
  const send = await run.opQueueStorage.discardQueuedSend(opId)
  if (!send) return false
  await keepAsDraft(context, run, send)
  await _afterDiscard(context, send)
  return true
}

/**
 * Only the send holds what was written after the last save. Never fails: the message will not leave, and the user must
 * not be told otherwise.
 */
const keepAsDraft = async (context: OpsContext, run: OpsRun, send: QueuedOp): Promise<void> => {
  const data = composeDataOf(send)
  if (!data || run.cache?.resolveAccountEmail(send.accountId) === null) return
  const { clientSendId, draftRevision, ...draft } = data
  try {
    if (!(await wasSavedSince(run, send))) await queueDraftUpsert(context, draft)
  } catch (error) {
    context.log.error(`discarded send not kept as draft op_id:${send.id} msg:${messageOf(error)}`)
  }
}

/** A draft without a sending mark can be edited while its send waits for the network. */
const wasSavedSince = async ({ opQueueStorage }: OpsRun, send: QueuedOp): Promise<boolean> =>
  (await opQueueStorage.listOutbox(send.accountId)).some(
    op => op.opType === 'draft-upsert' && op.emailId === send.emailId && op.createdAt > send.createdAt,
  )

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
    }),
  }
}
