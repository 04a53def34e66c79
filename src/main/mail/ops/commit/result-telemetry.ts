// Sends one usage event for each change that has ended, and one for all changes of a batch.

import type { TelemetryErrorClass } from '#shared/telemetry/error-class.ts'
import type { OpErrorClass, QueuedOp } from '#shared/types/op-queue.ts'
import { OP_TYPE_TO_ACTION } from '../actions/action-log.ts'
import type { DispatchResult } from '../dispatch/dispatch-result.ts'
import type { OpsContext, ResultGroup } from '../ops-context.ts'

/**
 * Several refusals share one class: `gone`, `invalid` and `reject` all count as `client`. The
 * record type demands an entry for every `OpErrorClass`.
 */
export const TELEMETRY_ERROR_TYPES: Readonly<Record<OpErrorClass, TelemetryErrorClass>> = {
  gone: 'client',
  auth: 'auth',
  conflict: 'conflict',
  invalid: 'client',
  rate: 'rate_limited',
  reject: 'client',
}

/**
 * Puts the changes of one user action into a shared group. The action and account of the first op
 * stand for all, so the ops must belong together. A single op gets no group and is reported by
 * itself.
 */
export const _openResultBatch = ({ resultGroups }: OpsContext, ops: readonly QueuedOp[]): void => {
  const [first] = ops
  const action = first && OP_TYPE_TO_ACTION[first.opType]
  if (!first || !action || ops.length < 2) return
  // An op that is already in a group stays there, so its result is never counted twice.
  const group: ResultGroup = {
    action,
    accountId: first.accountId,
    pendingOpIds: new Set(ops.map(op => op.id).filter(opId => !resultGroups.has(opId))),
    successCount: 0,
    failCount: 0,
    durationMs: 0,
    attemptCount: 0,
  }
  for (const opId of group.pendingOpIds) resultGroups.set(opId, group)
}

/** Reports how a change has ended. One that is tried again is reported when that attempt ends. */
export const _trackActionResult = (context: OpsContext, op: QueuedOp, result: DispatchResult): void => {
  const action = OP_TYPE_TO_ACTION[op.opType]
  if (!action) return
  if (result.kind !== 'retry' && result.kind !== 'auth') {
    // Only a `reject` gives an error type, so `gone` counts as a success just like `ok`.
    const errorType = result.kind === 'reject' ? TELEMETRY_ERROR_TYPES[result.errorClass] : undefined
    const measures = measuresOf(context, op)
    const group = context.resultGroups.get(op.id)
    if (group) {
      group[errorType ? 'failCount' : 'successCount'] += 1
      // Keeps the first error of the batch, while duration and attempts below keep the highest
      // value.
      group.errorType ??= errorType
      group.durationMs = Math.max(group.durationMs, measures.durationMs)
      group.attemptCount = Math.max(group.attemptCount, measures.attemptCount)
    } else {
      context.telemetry.actionResult({
        ...measures,
        action,
        result: errorType ? 'failed' : 'success',
        errorType,
      })
    }
  }
  // Also runs for `retry` and `auth`, which were not counted. If two of three ops succeed and the
  // third must be retried, the batch is reported with two successes, and the third later by
  // itself.
  leaveResultBatch(context, op.id)
}

export const leaveResultBatch = (context: OpsContext, opId: string): void => {
  const group = context.resultGroups.get(opId)
  if (!group) return
  context.resultGroups.delete(opId)
  group.pendingOpIds.delete(opId)
  if (group.pendingOpIds.size === 0) _flushResultBatch(context, group)
}

export const trackDiscard = (context: OpsContext, op: QueuedOp): void => {
  const action = OP_TYPE_TO_ACTION[op.opType]
  if (action) context.telemetry.actionResult({ ...measuresOf(context, op), action, result: 'discarded' })
}

/** Reports a batch as a success when any of its changes succeeded, because the user's mail has then moved. */
const _flushResultBatch = ({ telemetry }: OpsContext, group: ResultGroup): void => {
  // When every op has left without a counted result, there is nothing to report.
  if (group.successCount + group.failCount === 0) return
  telemetry.actionResult({ ...group, result: group.successCount > 0 ? 'success' : 'failed' })
}

/**
 * The duration runs from the creation of the op, so it includes the time spent waiting in the
 * queue and earlier attempts.
 */
const measuresOf = ({ clock }: OpsContext, { createdAt, attemptCount, accountId }: QueuedOp) => ({
  durationMs: clock.now() - createdAt,
  attemptCount,
  accountId,
})
