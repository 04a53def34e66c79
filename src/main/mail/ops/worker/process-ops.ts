// Takes one change, or one batch, from the head of the queue to its result: claim, dispatch, settle, hand on.

import { messageOf } from '#shared/outside-values.ts'
import type { QueuedOp } from '#shared/types/op-queue.ts'
import {
  type BatchDispatchResult,
  type DispatchResult,
  networkRetry,
  type RetryResult,
  resultOfRow,
} from '../dispatch/dispatch-result.ts'
import { callListener } from '../queue-log.ts'
import { type Outcome, parkForStop, type SettledOutcome, settleResults } from './settle-result.ts'
import type { FiberDeps, WorkerState } from './worker-state.ts'

type Dispatched<Result> = Readonly<{ ops: readonly QueuedOp[]; result: Result | RetryResult }>

/** Sends one change. Fails only when the storage refuses the claim. */
export const processSingle = async (worker: WorkerState, op: QueuedOp): Promise<void> => {
  const { deps, log, clock } = worker
  const startedAt = clock.now()
  const subject = `op_id:${op.id} op_type:${op.opType} account_id:${op.accountId}`
  const routineLevel = op.opType === 'draft-upsert' ? 'debug' : 'info'
  log[routineLevel](`Dispatch start ${subject}`, { emailId: op.emailId, attempt: op.attemptCount })
  const claim = async () => {
    if (await deps.storage.markRunning(op.id)) return [op]
    log.info(`Dispatch skipped reason:not_queued ${subject}`)
    return []
  }
  const dispatched = await claimAndDispatch(worker, claim, 'dispatch threw', () => {
    worker.report.noteStart(op)
    return deps.dispatch(op)
  })
  if (!dispatched) return
  const outcomes = await settle(
    worker,
    [{ op, result: dispatched.result }],
    `handleResult crashed op_id:${op.id}`,
  )
  for (const { result, isGivenUp } of outcomes) {
    const level = result.kind === 'ok' || result.kind === 'gone' ? routineLevel : 'warn'
    const elapsed = `elapsed_ms:${clock.now() - startedAt}`
    if (!isGivenUp) log[level](`Dispatch ${result.kind} ${subject} ${elapsed}${failureFieldsOf(result)}`)
    await passOnResult(worker, op, result)
  }
}

/** Sends a batch. Fails only when the storage refuses the claim. */
export const processBatch = async (
  worker: WorkerState,
  run: readonly QueuedOp[],
  dispatchBatch: NonNullable<FiberDeps['dispatchBatch']>,
): Promise<void> => {
  const { deps, log, clock } = worker
  const [anchor] = run
  if (!anchor) return
  const startedAt = clock.now()
  const subject = `batch:${anchor.id} op_type:${anchor.opType} account_id:${deps.accountId}`
  log.info(`Batch dispatch start ${subject}`, { count: run.length })
  const claim = async () => {
    const ids = await deps.storage.markRunningByIds(run.map(op => op.id))
    if (ids.length < run.length)
      log.info('Batch dispatch trimmed reason:not_queued', {
        accountId: deps.accountId,
        picked: run.length,
        claimed: ids.length,
      })
    return run.filter(op => ids.includes(op.id))
  }
  const dispatched = await claimAndDispatch(worker, claim, 'batch dispatch threw', dispatchBatch)
  if (!dispatched) return
  const { ops, result: batch } = dispatched
  const answered = ops.map(op => ({ op, result: resultOfRow(batch, op.id) }))
  const outcomes = await settle(worker, answered, `handleBatchResult crashed batch:${anchor.id}`)
  const line = `Batch dispatch ${batch.kind} ${subject} count:${ops.length} elapsed_ms:${clock.now() - startedAt}`
  if (batch.kind === 'ok') log.info(line, { succeeded: batch.successOpIds.size, failed: batch.failed.size })
  else log.warn(line + failureFieldsOf(batch))
  for (const { op, result } of outcomes) await passOnResult(worker, op, summarizeRowRetry(batch, result))
}

/**
 * Returns null when nothing was dispatched. A claim that fails is thrown: the rows are still ready, and without the
 * pause of an aborted tick they would be picked again at once, until the disk has space again.
 */
const claimAndDispatch = async <Result>(
  worker: WorkerState,
  claim: () => Promise<readonly QueuedOp[]>,
  fallbackMessage: string,
  dispatch: (ops: readonly QueuedOp[]) => Promise<Result>,
): Promise<Dispatched<Result> | null> => {
  const { semaphore, perAccountLock, accountId } = worker.deps
  await semaphore.acquire()
  const unlock = await perAccountLock.acquire(accountId)
  try {
    const ops = worker.stopReason ? [] : await claim()
    if (ops.length === 0) return null
    if (worker.stopReason) {
      for (const op of ops) await parkForStop(worker, op, { attemptDelta: 0, lastError: op.lastError })
      return null
    }
    try {
      return { ops, result: await dispatch(ops) }
    } catch (error) {
      return { ops, result: networkRetry(messageOf(error) || fallbackMessage) }
    }
  } finally {
    unlock()
    semaphore.release()
  }
}

/**
 * Writes the new states of the rows. One whose state could not be written stays "running" until the crash recovery puts
 * it back.
 */
const settle = async (
  worker: WorkerState,
  outcomes: readonly Outcome[],
  crashLine: string,
): Promise<readonly SettledOutcome[]> => {
  try {
    return await settleResults(worker, outcomes)
  } catch (error) {
    worker.log.error(crashLine, { msg: error })
    return outcomes
  }
}

const passOnResult = async ({ deps, log, stopReason }: WorkerState, op: QueuedOp, result: DispatchResult) => {
  if (stopReason) return callListener(log, 'onResultDropped', () => deps.onResultDropped?.(op))
  try {
    await deps.onResult(op, result)
  } catch (error) {
    log.error('onResult crashed', { opId: op.id, msg: error })
  }
}

/**
 * Reduces a retry to what the result hook needs to know: the row is still queued. Every row that a server has put off
 * counts as throttled.
 */
const summarizeRowRetry = (batch: BatchDispatchResult, result: DispatchResult): DispatchResult => {
  if (result.kind !== 'retry') return result
  const reason = batch.kind === 'ok' && result.reason === 'provider' ? 'rate' : result.reason
  return { kind: 'retry', reason, message: result.message }
}

const failureFieldsOf = (result: DispatchResult): string => {
  switch (result.kind) {
    case 'ok':
    case 'gone':
      return ''
    case 'auth':
      return ` message:${result.message}`
    case 'reject':
      return ` error_class:${result.errorClass} message:${result.message}`
    case 'retry':
      return ` reason:${result.reason} message:${result.message ?? '-'}`
  }
}
