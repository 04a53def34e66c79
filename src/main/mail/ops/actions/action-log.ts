// Reports a change besides queueing it: in a log line, in a usage event, as a hint that clicks were folded into one,
// and to the code that waits for its outcome.

import type { MailTelemetry } from '#main/mail-api/mail-telemetry.ts'
import { OP_KINDS, type OpType } from '#shared/types/op-kinds.ts'
import type { EnqueueResult, OpsReductionHint, QueuedOp } from '#shared/types/op-queue.ts'
import type { DispatchResult } from '../dispatch/dispatch-result.ts'
import type { OpSettledEvent, OpSettledListener, OpsContext } from '../ops-context.ts'
import { callListener } from '../queue-log.ts'

export type TrackedAction = Omit<Parameters<typeof MailTelemetry.action>[0], 'source' | 'offline'> &
  Readonly<{ source?: string }>

/** The name under which a change is reported, both when it is queued and when it ends. */
export const OP_TYPE_TO_ACTION: Readonly<Partial<Record<OpType, string | undefined>>> = Object.fromEntries(
  Object.entries(OP_KINDS).map(([opType, { reportedAs }]) => [opType, reportedAs]),
)

export const _trackAction = ({ run, telemetry }: OpsContext, action: TrackedAction): void =>
  telemetry.action({
    ...action,
    source: action.source || 'unknown',
    offline: run?.monitor.state() === 'offline',
  })

/** `id` is that of the message, conversation or folder. */
export const _logEnqueueResult = (
  { log }: OpsContext,
  opType: OpType,
  accountId: string,
  id: string | null | undefined,
  { opId, mergedCount, cancelOut }: EnqueueResult,
): void => {
  const subject = { opType, accountId, emailId: id || '-' }
  if (cancelOut) {
    log.debug('Enqueue cancel_out', { ...subject, reason: 'matches_server' })
    return
  }
  // A draft is saved every few seconds while someone writes.
  const level = opType === 'draft-upsert' ? 'debug' : 'info'
  log[level]('Enqueued', { ...subject, opId, merged: mergedCount })
}

/**
 * Tells the windows that a click has replaced waiting changes. `replaced` counts the replaced rows, of one change or of
 * a batch; the windows are told one more, the new click.
 */
export const _emitReductionMergedIfNeeded = ({ run, log }: OpsContext, replaced: OpsReductionHint): void => {
  if (replaced.mergedCount <= 0) return
  callListener(log, 'onReductionMerged', () =>
    run?.onReductionMerged?.({ ...replaced, mergedCount: replaced.mergedCount + 1 }),
  )
}

/** Returns the function that removes the listener. */
export const onOpSettled = (
  { opSettledListeners }: OpsContext,
  listener: OpSettledListener,
): (() => void) => {
  opSettledListeners.add(listener)
  return () => void opSettledListeners.delete(listener)
}

export const _emitOpSettled = (
  { opSettledListeners, log }: OpsContext,
  { id, accountId, emailId, opType }: QueuedOp,
  result: DispatchResult,
): void => {
  const message = 'message' in result && result.message !== undefined ? { message: result.message } : {}
  const event: OpSettledEvent = { opId: id, accountId, emailId, opType, result: result.kind, ...message }
  for (const listener of opSettledListeners) {
    try {
      listener(event)
    } catch (error) {
      log.warn('op_settled_listener:crashed', { opId: id, msg: error })
    }
  }
}
