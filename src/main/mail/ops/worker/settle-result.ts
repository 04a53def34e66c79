// Gives each dispatched row its next state: confirmed, deleted, dead, or queued again on one of the ladders.

import { trackingService } from '#main/foundation/tracking/service.ts'
import { isImapAccountId, providerKindFromAccountId } from '#shared/mail/account-ids.ts'
import { LONGEST_ADVISED_WAIT_MS } from '#shared/mail/limits.ts'
import { formatRecipientRefusal, listRefusedRecipients } from '#shared/mail/refused-recipients.ts'
import { OP_KINDS } from '#shared/types/op-kinds.ts'
import {
  ACCOUNT_DISCONNECTED,
  isMaybeApplied,
  type QueuedOp,
  RETRY_EXHAUSTED,
} from '#shared/types/op-queue.ts'
import { isUnwritable } from '../../database/unwritable.ts'
import {
  type AuthResult,
  type DispatchResult,
  type OkResult,
  type RejectResult,
  type RetryResult,
  rejection,
} from '../dispatch/dispatch-result.ts'
import { MOVING_OP_TYPES } from '../op-families.ts'
import { callListener } from '../queue-log.ts'
import { MAX_ATTEMPTS, providerWaitError, withinProviderRetryWindow } from './retry-delays.ts'
import type { WorkerState } from './worker-state.ts'

export type Outcome<Result = DispatchResult> = Readonly<{ op: QueuedOp; result: Result }>

/** `isGivenUp` means that no server has refused the change, yet it has failed for good, and `result` says so. */
export type SettledOutcome = Outcome & Readonly<{ isGivenUp?: true }>

type Waiting = Outcome<AuthResult | RetryResult>
type Ladder = 'auth' | 'network' | 'provider' | 'attempt'
type Requeue = Readonly<{ attemptDelta: number; lastError: string | null; maybeSent?: boolean }>
type SendDeath = Readonly<{ reason: 'gone' | 'reject' | 'retry_exhausted'; code?: string }>

const MAX_PROVIDER_STREAKS = 2000

/**
 * Attempts that a change still gets after its day is over. The day can also pass while the computer sleeps, and the
 * first request afterwards mostly finds no network yet.
 */
const LATE_PROVIDER_RETRIES = 3

/** Settles the rows of one dispatch. Those that wait on the same ladder get the same time, and travel together again. */
export const settleResults = async (
  worker: WorkerState,
  outcomes: readonly Outcome[],
): Promise<readonly SettledOutcome[]> => {
  resetStreaks(worker, outcomes)
  const settled: SettledOutcome[] = []
  const waiting: Waiting[] = []
  for (const { op, result } of outcomes.map(acceptEarlierRemoval)) {
    if (result.kind === 'retry' && isExhausted(worker, op, result)) {
      settled.push(
        await giveUp(worker, op, RETRY_EXHAUSTED, { reason: 'retry_exhausted', code: result.reason }),
      )
    } else if (result.kind === 'gone' && op.opType === 'send') {
      settled.push(await giveUp(worker, op, 'gone', { reason: 'gone', code: 'gone' }))
    } else {
      if (result.kind === 'auth' || result.kind === 'retry') waiting.push({ op, result })
      else if (result.kind === 'reject')
        await fail(worker, op, result, { reason: 'reject', code: result.code })
      else await confirm(worker, op, result.kind === 'ok' ? result : undefined)
      settled.push({ op, result })
    }
  }
  for (const [ladder, rows] of Map.groupBy(waiting, ({ result }) => ladderOf(result)))
    await requeueOnLadder(worker, ladder, rows)
  return settled
}

/** Settles a row that a stopped worker will not try again. A send never leaves by itself at some later start. */
export const parkForStop = async (
  { deps: { storage }, stopReason }: WorkerState,
  op: QueuedOp,
  { attemptDelta, lastError, maybeSent }: Requeue,
): Promise<void> => {
  if (stopReason === 'quit' && op.opType !== 'send')
    await storage.reschedule(op.id, null, attemptDelta, lastError, maybeSent)
  else await storage.markDead(op.id, ACCOUNT_DISCONNECTED)
}

const ladderOf = (result: Waiting['result']): Ladder => {
  if (result.kind === 'auth') return 'auth'
  return result.reason === 'network' || result.reason === 'provider' ? result.reason : 'attempt'
}

/**
 * Turns the refusal of a removal that was made earlier into a success. An IMAP message has another id once it has
 * moved. When the application ended before the server had answered, the repeated move no longer finds it, because it
 * was made the first time. A broken connection does not count as an attempt, but its error is stored. Elsewhere ids
 * stay, and what was to be deleted for good is gone, no matter who has deleted it.
 */
const acceptEarlierRemoval = (outcome: Outcome): Outcome => {
  const { op, result } = outcome
  const isGone =
    result.kind === 'reject' &&
    (result.errorClass === 'gone' || result.code === 'not_found' || result.code === 'email_not_found')
  const isMove = MOVING_OP_TYPES.has(op.opType)
  const isRepeated = op.attemptCount > 0 || op.lastError !== null || isMaybeApplied(op)
  const isDeletion = OP_KINDS[op.opType].isFinal
  const isDone = isImapAccountId(op.accountId) ? isMove && isRepeated : isDeletion
  return isGone && isDone ? { op, result: { kind: 'gone' } } : outcome
}

const resetStreaks = (worker: WorkerState, outcomes: readonly Outcome[]): void => {
  for (const { op, result } of outcomes) {
    const reason = result.kind === 'retry' && result.reason
    if (reason !== 'provider') worker.providerStreaks.delete(op.id)
    if (reason !== 'network') worker.networkStreak = 0
  }
}

const isExhausted = (worker: WorkerState, op: QueuedOp, { reason }: RetryResult): boolean => {
  if (worker.stopReason || reason === 'network') return false
  if (reason === 'provider')
    return (
      !withinProviderRetryWindow(op, worker.clock.now()) &&
      (worker.providerStreaks.get(op.id) ?? 0) >= LATE_PROVIDER_RETRIES
    )
  return op.attemptCount + 1 >= MAX_ATTEMPTS
}

const confirm = async (worker: WorkerState, op: QueuedOp, answer?: OkResult): Promise<void> => {
  const { storage } = worker.deps
  if (worker.stopReason) await storage.removeAccepted(op.id)
  else await retryUntilWritten(worker, () => storage.markConfirmed(op.id, answer?.movedEmail?.folderId))
  worker.report.addSuccess(op, answer?.missingFiles)
}

const giveUp = async (
  worker: WorkerState,
  op: QueuedOp,
  message: 'gone' | typeof RETRY_EXHAUSTED,
  death: SendDeath,
): Promise<SettledOutcome> => {
  const attempts = message === 'gone' ? op.attemptCount : op.attemptCount + 1
  worker.log.error('Dispatch dead', {
    opId: op.id,
    opType: op.opType,
    accountId: op.accountId,
    reason: message,
    totalAttempts: attempts,
  })
  const result = rejection(message)
  await fail(worker, op, result, death)
  return { op, result, isGivenUp: true }
}

/** Ends a change for good. A send stays in the outbox, because its row holds the only copy of the message. */
const fail = async (worker: WorkerState, op: QueuedOp, result: RejectResult, death: SendDeath) => {
  const { storage } = worker.deps
  if (op.opType === 'send') {
    await retryUntilWritten(worker, () => storage.markDead(op.id, errorToKeep(result), result.code))
    callListener(worker.log, 'track mail_send_dead', () =>
      trackingService.track('mail_send_dead', {
        provider: providerKindFromAccountId(op.accountId),
        reason: death.reason,
        code: death.code ?? 'none',
        error_class: result.errorClass,
        attempts: op.attemptCount,
      }),
    )
  } else await retryUntilWritten(worker, () => storage.remove(op.id))
  worker.report.addFailure(op, result)
}

/** The error that the row of a failed send keeps. */
export const errorToKeep = (result: RejectResult): string => {
  const refused = listRefusedRecipients(result)
  return refused.length > 0 ? formatRecipientRefusal(refused) : result.message
}

const requeueOnLadder = async (worker: WorkerState, ladder: Ladder, rows: readonly Waiting[]) => {
  const [first] = rows
  if (!first) return
  const ops = rows.map(({ op }) => op)
  const retries = rows.flatMap(({ result }) => (result.kind === 'retry' ? result : []))
  const advisedMs = Math.max(0, ...retries.map(({ retryAfterMs }) => retryAfterMs ?? 0)) || undefined
  const change: Requeue = {
    attemptDelta: ladder === 'attempt' ? 1 : 0,
    lastError: first.result.message ?? null,
    maybeSent: ladder === 'network' && retries.some(({ maybeSent }) => maybeSent),
  }
  if (worker.stopReason) {
    for (const op of ops) await parkForStop(worker, op, change)
    return
  }
  const { delays, deps } = worker
  switch (ladder) {
    case 'auth':
      await requeue(worker, ops, delays.reauthMs, change)
      worker.isAuthPaused = true
      return callListener(worker.log, 'onAuthFailure', () =>
        deps.onAuthFailure(deps.accountId, change.lastError ?? ''),
      )
    case 'network':
      worker.networkStreak += 1
      return requeue(worker, ops, delays.networkMs(worker.networkStreak), change)
    case 'provider':
      return waitForProvider(worker, ops, advisedMs, retries[0]?.provider)
    case 'attempt': {
      const attempt = Math.max(...ops.map(op => op.attemptCount)) + 1
      // A limit can outlast the short waits that a server advises, and the attempts would be used up within seconds.
      const delayMs = Math.max(advisedMs ?? 0, delays.backoffMs(attempt) * deps.monitor.backoffMultiplier())
      return requeue(worker, ops, Math.min(delayMs, LONGEST_ADVISED_WAIT_MS), change)
    }
  }
}

/**
 * Lets changes wait for their provider. Such a wait does not count as an attempt, because an outage may last for hours.
 */
const waitForProvider = async (
  worker: WorkerState,
  ops: readonly QueuedOp[],
  advisedMs: number | undefined,
  provider: string | undefined,
): Promise<void> => {
  const { providerStreaks, deps } = worker
  const streak = Math.max(...ops.map(op => providerStreaks.get(op.id) ?? 0)) + 1
  if (providerStreaks.size > MAX_PROVIDER_STREAKS) providerStreaks.clear()
  for (const op of ops) providerStreaks.set(op.id, streak)
  const delayMs = worker.delays.providerMs(streak, advisedMs)
  const lastError = providerWaitError(provider, deps.accountId)
  await requeue(worker, ops, delayMs, { attemptDelta: 0, lastError })
  worker.log.warn('Provider wait requeued', {
    accountId: deps.accountId,
    opType: ops[0]?.opType,
    count: ops.length,
    streak,
    delayMs,
    retryAfterMs: advisedMs,
  })
}

const requeue = async (
  worker: WorkerState,
  ops: readonly QueuedOp[],
  delayMs: number,
  { attemptDelta, lastError, maybeSent }: Requeue,
): Promise<void> => {
  const { clock, report } = worker
  const { storage } = worker.deps
  const ids = ops.map(op => op.id)
  const [onlyId] = ids.length === 1 ? ids : []
  const nextRetryAt = clock.now() + delayMs
  await retryUntilWritten(worker, () =>
    onlyId
      ? storage.reschedule(onlyId, nextRetryAt, attemptDelta, lastError, maybeSent)
      : storage.rescheduleByIds(ids, nextRetryAt, attemptDelta, lastError, maybeSent),
  )
  for (const op of ops) report.noteWait(op)
}

/**
 * Repeats a write until the disk accepts it. The disk can fill up while a change is being sent, and nobody takes up a
 * row that stays "running" until the next start: a message would not be tried again, or would seem to be leaving long
 * after it has left.
 */
const retryUntilWritten = async (worker: WorkerState, write: () => Promise<unknown>): Promise<void> => {
  for (;;) {
    try {
      await write()
      return
    } catch (error) {
      if (!isUnwritable(error)) throw error
      worker.log.warn('result not written yet', { accountId: worker.deps.accountId, reason: error })
      await new Promise<void>(resolve => worker.clock.startTimer(worker.delays.storageMs, resolve))
      if (worker.stopReason) throw error
    }
  }
}
