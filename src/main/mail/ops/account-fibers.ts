// Each registered account has one worker.

import { getAuthBlockReason } from '#main/mail-api/direct/auth-failure-gate.ts'
import { isImapAccountId } from '#shared/mail/account-ids.ts'
import type { ComposeEmailData } from '#shared/types/compose.ts'
import {
  ACCOUNT_DISCONNECTED,
  isMaybeApplied,
  type QueuedOp,
  type SendFailure,
} from '#shared/types/op-queue.ts'
import { sweepExpiredConfirmed } from './commit/confirmed-sweep.ts'
import { _openResultBatch } from './commit/result-telemetry.ts'
import { _onFiberResult, dropFiberResult } from './commit/side-effects.ts'
import { dispatchBatchAndHold } from './dispatch/dispatch-batch.ts'
import type { DispatchContext } from './dispatch/dispatch-context.ts'
import { dispatchAndHold } from './dispatch/dispatch-one.ts'
import { rejection } from './dispatch/dispatch-result.ts'
import type { OpsContext, OpsRun } from './ops-context.ts'
import { captureLease } from './queue-access.ts'
import { callListener, tryOrWarn } from './queue-log.ts'
import { draftOfSend, mayHaveLeft } from './sending/failed-send.ts'
import { AccountWorkerFiber } from './worker/account-worker.ts'
import { describeSendFailure } from './worker/send-failure.ts'

export const ensureFiberFor = (context: OpsContext, accountId: string, accountEmail: string): void => {
  const { run, fibers } = context
  if (context.pendingDisconnects.has(accountId)) {
    context.deferredFiberStarts.set(accountId, accountEmail)
    return
  }
  if (!context.isStarted || !run || fibers.has(accountId)) return
  const fiber = createFiber(context, run, accountId, accountEmail)
  fibers.set(accountId, fiber)
  fiber.start()
  context.log.info('Fiber started', { accountId, accountEmail })
}

/**
 * Changes that wait for an IMAP server, of one account or of all, get another attempt at once. So does every
 * other change that is due: timers stand still while the computer sleeps. Never fails.
 */
export const retryAwaitedServers = async (
  { run, fibers, log }: OpsContext,
  accountId?: string,
): Promise<void> => {
  const released = await tryOrWarn(
    error => log.warn('retryAwaitedServers failed', { msg: error }),
    () => run?.opQueueStorage.releaseAwaitedServers(accountId),
  )
  if (released) log.info('retryAwaitedServers', { released })
  for (const [id, fiber] of fibers) {
    if (id !== (accountId ?? id)) continue
    if (isImapAccountId(id)) fiber.forgetOutage()
    else fiber.wake()
  }
}

/** Nothing more is dispatched for the account from the moment of the call. */
export const removeFiber = async ({ fibers }: OpsContext, accountId: string): Promise<void> => {
  const fiber = fibers.get(accountId)
  fibers.delete(accountId)
  await fiber?.stop()
}

/** Saves a message as a draft of another mailbox, and answers whose. Null when there is none. */
export type KeepElsewhere = (data: ComposeEmailData) => Promise<string | null>

/**
 * When the quarantine fails, the account gets no worker until a later disconnect succeeds: else the changes of the
 * removed account would leave once an account of the same id is added.
 */
export const disconnectAccount = async (
  context: OpsContext,
  accountId: string,
  keepElsewhere?: KeepElsewhere,
): Promise<void> => {
  const { run, pendingDisconnects, deferredFiberStarts } = context
  void removeFiber(context, accountId)
  if (!run) {
    if (!pendingDisconnects.has(accountId)) deferredFiberStarts.delete(accountId)
    return
  }
  const job = Symbol(accountId)
  pendingDisconnects.set(accountId, job)
  const [waiting] = await Promise.all([
    run.opQueueStorage.listOutbox(accountId),
    run.opQueueStorage.quarantineAccountForDisconnect(accountId),
  ])
  context.summary.noteChange()
  await tellUnsent(context, run, accountId, waiting, keepElsewhere)
  if (pendingDisconnects.get(accountId) !== job) return
  pendingDisconnects.delete(accountId)
  const accountEmail = deferredFiberStarts.get(accountId)
  deferredFiberStarts.delete(accountId)
  if (accountEmail !== undefined) ensureFiberFor(context, accountId, accountEmail)
}

/** No screen shows them while their mailbox is gone. */
const tellUnsent = async (
  { log }: OpsContext,
  { onDrainSummary, opQueueStorage, cache }: OpsRun,
  accountId: string,
  waiting: readonly QueuedOp[],
  keepElsewhere?: KeepElsewhere,
): Promise<void> => {
  const sendFailures: SendFailure[] = []
  for (const op of waiting) {
    // The others have left, or may do so yet.
    if (op.opType !== 'send' || (op.status !== 'queued' && op.status !== 'dead')) continue
    const data = draftOfSend(op)
    const keptIn = await tryOrWarn(
      error => log.warn('unsent text not kept', { opId: op.id, reason: error }),
      async () => {
        if (op.emailId && (await cache?.isSendConfirmed(op.emailId))) return undefined
        const address = data && (await keepElsewhere?.(data))
        if (address) await opQueueStorage.remove(op.id)
        return address || undefined
      },
    )
    // The user knows of one that has failed before.
    if (op.status !== 'queued' && !keptIn) continue
    // The answer to an attempt was lost.
    const code = isMaybeApplied(op) || mayHaveLeft(op) ? 'send_outcome_unknown' : undefined
    sendFailures.push({ ...describeSendFailure(op, { ...rejection(ACCOUNT_DISCONNECTED), code }), keptIn })
  }
  if (sendFailures.length > 0)
    callListener(log, 'onDrainSummary', () => onDrainSummary?.({ accountId, groups: [], sendFailures }))
}

const createFiber = (context: OpsContext, run: OpsRun, accountId: string, accountEmail: string) => {
  const { api, cache, rateLimitGate } = run
  const dispatchContext: DispatchContext = {
    run,
    lease: captureLease(run, accountId),
    clock: context.clock,
    api,
    cache,
    rateLimitGate,
    accountEmail,
    log: context.log,
  }
  const resultSource = { context, run, lease: dispatchContext.lease }
  return new AccountWorkerFiber({
    accountId,
    storage: run.opQueueStorage,
    monitor: run.monitor,
    semaphore: run.semaphore,
    perAccountLock: run.lock,
    dispatch: op => dispatchAndHold(dispatchContext, op),
    dispatchBatch(ops) {
      _openResultBatch(context, ops)
      return dispatchBatchAndHold(dispatchContext, ops)
    },
    onResult: (op, result) => _onFiberResult(resultSource, op, result),
    onResultDropped: op => dropFiberResult(resultSource, op),
    isOpRetired: opId => context.undo.retireMarkers.has(opId),
    sweepExpiredConfirmed: () => sweepExpiredConfirmed(context, accountId),
    onAuthFailure: (_accountId, reason) =>
      emitReauth(context, run, { accountId, email: accountEmail, reason }),
    onDrainSummary: run.onDrainSummary,
    onDrainSuccess: run.onDrainSuccess,
    onDraftSyncState: run.onDraftSyncState,
    logger: context.logger,
    clock: context.clock,
    delays: context.delays,
  })
}

const emitReauth = (
  { log, clock }: OpsContext,
  { onReauthNeeded }: OpsRun,
  refusal: Readonly<{ accountId: string; email: string; reason: string }>,
): void => {
  log.warn('Forced reauth', { accountId: refusal.accountId, reason: refusal.reason })
  const blockReason = getAuthBlockReason(refusal.accountId) ?? 'needs_reauth'
  callListener(log, 'onReauthNeeded', () =>
    onReauthNeeded?.({ ...refusal, lastErrorAt: clock.now(), blockReason }),
  )
}
