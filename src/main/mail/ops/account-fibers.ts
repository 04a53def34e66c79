// Starts, wakes and ends the workers that send the queued changes: one for each registered account.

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
 * Gives changes that wait for an IMAP server another attempt at once, those of one account or of all. Every other
 * change that is due is tried as well, because timers stand still while the computer sleeps. Never fails.
 */
export const retryAwaitedServers = async (
  { run, fibers, log }: OpsContext,
  accountId?: string,
): Promise<void> => {
  const released = await tryOrWarn(
    error => log.warn('retryAwaitedServers failed', { msg: error }),
    () => run?.opQueueStorage.releaseImapChanges(accountId),
  )
  if (released) log.info('retryAwaitedServers', { released })
  for (const [id, fiber] of fibers) {
    if (id !== (accountId ?? id)) continue
    if (isImapAccountId(id)) fiber.forgetOutage()
    else fiber.wake()
  }
}

/** Ends the account's worker. Nothing more is dispatched for the account from the moment of the call. */
export const removeFiber = async ({ fibers }: OpsContext, accountId: string): Promise<void> => {
  const fiber = fibers.get(accountId)
  fibers.delete(accountId)
  await fiber?.stop()
}

/**
 * Saves a message as a draft of another account and returns that account's address. Null when there is no other
 * account.
 */
export type SaveInOtherAccount = (data: ComposeEmailData) => Promise<string | null>

/**
 * Ends the worker of a removed account and sets its changes aside. When that fails, the account gets no worker until a
 * later disconnect succeeds: otherwise the changes would leave once an account of the same id is added.
 */
export const disconnectAccount = async (
  context: OpsContext,
  accountId: string,
  saveInOtherAccount?: SaveInOtherAccount,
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
  await reportUnsentMessages(context, run, accountId, waiting, saveInOtherAccount)
  if (pendingDisconnects.get(accountId) !== job) return
  pendingDisconnects.delete(accountId)
  const accountEmail = deferredFiberStarts.get(accountId)
  deferredFiberStarts.delete(accountId)
  if (accountEmail !== undefined) ensureFiberFor(context, accountId, accountEmail)
}

/** Reports the messages of a removed account that have not left. No screen shows them while the account is gone. */
const reportUnsentMessages = async (
  { log }: OpsContext,
  { onDrainSummary, opQueueStorage, cache }: OpsRun,
  accountId: string,
  waiting: readonly QueuedOp[],
  saveInOtherAccount?: SaveInOtherAccount,
): Promise<void> => {
  const sendFailures: SendFailure[] = []
  for (const op of waiting) {
    // Messages in other states have left, or may still do so.
    if (op.opType !== 'send' || (op.status !== 'queued' && op.status !== 'dead')) continue
    const data = draftOfSend(op)
    const keptIn = await tryOrWarn(
      error => log.warn('unsent text not kept', { opId: op.id, reason: error }),
      async () => {
        if (op.emailId && (await cache?.isSendConfirmed(op.emailId))) return undefined
        const address = data && (await saveInOtherAccount?.(data))
        if (address) await opQueueStorage.remove(op.id)
        return address || undefined
      },
    )
    // A failure from before the removal is already known to the user.
    if (op.status !== 'queued' && !keptIn) continue
    // When the answer to an attempt was lost, the message may have left.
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
