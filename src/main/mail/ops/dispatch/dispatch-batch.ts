// Sends a run of changes that share their batch key with one call of the mail API.

import type { BatchItem } from '#main/mail-api/actions/batch-actions.ts'
import type { BatchActionResult } from '#main/mail-api/actions/batch-result.ts'
import type { WriteTiming } from '#main/mail-api/actions/write-timing.ts'
import type { EmailApiService } from '#main/mail-api/email-api-service.ts'
import { secondsAsMs } from '#main/mail-api/mail-api-error.ts'
import { filledText } from '#shared/read-fields.ts'
import type { BatchFailure as FailedItem } from '#shared/types/mail-changes.ts'
import type { QueuedOp } from '#shared/types/op-queue.ts'
import { parsePayload } from '../op-payload.ts'
import { classifyError, isRetryableProviderError, mapReasonToErrorClass } from './classify-error.ts'
import {
  type DispatchContext,
  holdCommit,
  messageTargetOf,
  NOT_STARTED,
  noteAccountRetryPressure,
  UNREADABLE_PAYLOAD,
} from './dispatch-context.ts'
import {
  type BatchAnswer,
  type BatchDispatchResult,
  type BatchFailure,
  type MovedEmail,
  type RejectResult,
  rejection,
} from './dispatch-result.ts'

/**
 * The chosen request with its flag or target folder already bound in, so dispatchBatch has nothing
 * left to supply but the service and the items.
 */
type BatchCall = (api: EmailApiService, items: readonly BatchItem[]) => Promise<BatchActionResult>

export const dispatchBatchAndHold = async (
  context: DispatchContext,
  ops: readonly QueuedOp[],
): Promise<BatchDispatchResult> => {
  // The hold comes after the answer and covers just the changes that the answer counts as done.
  // Those that failed or were left out keep their folder counts untouched.
  const result = await dispatchBatch(context, ops)
  if (result.kind === 'ok') for (const op of ops) if (result.successOpIds.has(op.id)) holdCommit(context, op)
  return result
}

export const dispatchBatch = async (
  context: DispatchContext,
  ops: readonly QueuedOp[],
): Promise<BatchDispatchResult> => {
  // An empty run has no first change to choose a call by, so it ends as the same network retry as
  // a missing API.
  const [first] = ops
  if (!context.api || !first) return NOT_STARTED
  const call = chooseCall(context, first)
  if (typeof call !== 'function') return call
  const items = ops.map(op => batchItemOf(context, op))
  try {
    return matchAnswer(ops, await call(context.api, items))
  } catch (error) {
    // A failure thrown here concerns the whole request, so one verdict goes to every change of the
    // run. Failures of single messages arrive inside the answer and are sorted out by matchAnswer.
    const result = classifyError(error)
    noteAccountRetryPressure(context, first.accountId, result)
    // Keeps the message and the class, and drops the further details that a refusal of a single
    // change would carry, such as its code.
    if (result.kind === 'reject') return rejection(result.message, result.errorClass)
    if (result.kind !== 'gone') return result
    // BatchDispatchResult has no "gone", so a 404 or 410 for the whole call counts as success for
    // every change, without new places or timings.
    return { kind: 'ok', successOpIds: new Set(ops.map(op => op.id)), failed: new Map() }
  }
}

/** Chooses the call for a batch. The flag or the target of the first change holds for all. */
const chooseCall = ({ log }: DispatchContext, first: QueuedOp): BatchCall | RejectResult => {
  const apply = parsePayload(first)?.apply
  if (!apply) return UNREADABLE_PAYLOAD
  const { opType } = first
  // Compared with true, so a missing flag marks the messages as unread.
  if (opType === 'mark-read') return (api, items) => api.markReadBatch(items, apply.isRead === true)
  if (opType === 'star') return (api, items) => api.toggleStarBatch(items, apply.isStarred === true)
  if (opType === 'archive') return (api, items) => api.archiveBatch(items)
  if (opType === 'delete-soft' || opType === 'delete-permanent') return (api, items) => api.deleteBatch(items)
  if (opType === 'move') {
    const folderId = filledText(apply.targetFolderId)
    if (!folderId) return rejection('move batch missing targetFolderId')
    return (api, items) => api.moveToFolderBatch(items, folderId)
  }
  log.error('dispatchBatch unsupported', { opType })
  return rejection(`op_type ${opType} batch dispatch not implemented`)
}

const batchItemOf = (context: DispatchContext, op: QueuedOp): BatchItem => {
  // Each change reads its own payload here, unlike the flag or target, which chooseCall takes from
  // the first change alone.
  const payload = parsePayload(op)
  const folderWellKnownName = filledText(payload?.apply.folderWellKnownName)
  return { ...messageTargetOf(context, op, payload), folderWellKnownName }
}

/**
 * The answer speaks of message ids, the queue of change ids. If change 1 is for message a and
 * change 2 for message b, success [a] and a failure for b give successOpIds {1} and failed {2}.
 * Two changes of the same message share its outcome.
 */
const matchAnswer = (ops: readonly QueuedOp[], answer: BatchActionResult): BatchAnswer => {
  const successOpIds = new Set<string>()
  const failed = new Map<string, BatchFailure>()
  const movedEmails = new Map<string, MovedEmail>()
  const timings = new Map<string, WriteTiming>()
  for (const { id, emailId } of ops) {
    // Such a change ends up in neither set, and resultOfRow then reads it as omitted from the
    // answer and has it tried again.
    if (!emailId) continue
    // Success is looked up first, so a message named in both lists counts as done.
    if (!answer.success.includes(emailId)) {
      const item = answer.failed.findLast(failure => failure.emailId === emailId)
      if (item) failed.set(id, failureOf(item))
      continue
    }
    successOpIds.add(id)
    const moved = answer.moved?.[emailId]
    if (moved) movedEmails.set(id, moved)
    // The timing of the message itself goes before the one shared by the whole batch.
    const timing = answer.timingByEmailId?.[emailId] ?? answer.timing
    if (timing) timings.set(id, timing)
  }
  return {
    kind: 'ok',
    successOpIds,
    failed,
    ...(movedEmails.size > 0 && { movedEmails }),
    ...(timings.size > 0 && { timings }),
  }
}

const failureOf = ({ errorCode, message, retryable, retryAfterSeconds }: FailedItem): BatchFailure => {
  // With "mailbox_busy" and no retryable flag this is true, and resultOfRow gives the reason
  // "provider". With retryable set to false it is false, whatever the code.
  const providerRetry = isRetryableProviderError({ errorCode, retryable })
  // Messages in an IMAP trash are deleted with a request each, and bring the failure of that request.
  const isPassingRequestFailure = errorCode === 'http_5xx' || errorCode === 'rate_limited'
  // "http_5xx" and "rate_limited" stay retryable even when the item says retryable: false. The
  // class is read from the code, and from the message only when there is no code.
  return {
    errorClass: mapReasonToErrorClass(errorCode || message || ''),
    message: message || errorCode || 'rejected',
    retryable: providerRetry || isPassingRequestFailure || retryable,
    providerRetry,
    needsReauth: errorCode === 'needs_reauth',
    retryAfterMs: secondsAsMs(retryAfterSeconds),
  }
}
