// Puts the queue in order at the start and after a crash of the database thread. Workers pick only rows that are
// "queued", so what a dead process or thread has left "running" is settled here.

import { parseRecipientRefusal } from '#shared/mail/refused-recipients.ts'
import { OP_KINDS } from '#shared/types/op-kinds.ts'
import { ACCOUNT_DISCONNECTED, isMaybeApplied, NEVER_TRIED, type QueuedOp } from '#shared/types/op-queue.ts'
import { rollBack } from './commit/side-effects.ts'
import { rejection } from './dispatch/dispatch-result.ts'
import { composeDataOf, parsePayload } from './op-payload.ts'
import type { OpsContext, OpsRun } from './ops-context.ts'
import { captureLease } from './queue-access.ts'
import { callListener, tryOrWarn } from './queue-log.ts'
import { _restoreFailedSendDraft } from './sending/failed-send.ts'
import { noteInterruptedSave } from './sending/unanswered-drafts.ts'
import { DrainReport } from './worker/drain-summary.ts'
import { describeSendFailure } from './worker/send-failure.ts'

const RECOVERY_ATTEMPTS = 3

export const recoverAtStart = async (context: OpsContext, run: OpsRun): Promise<void> => {
  const { opQueueStorage } = run
  const ops = await opQueueStorage.listOutbox()
  const sends = ops.filter(({ opType }) => opType === 'send')
  const saves = ops.filter(({ opType, status }) => opType === 'draft-upsert' && status !== 'confirmed')
  for (const save of saves) noteInterruptedSave(run, save)
  const { interruptedSends } = await opQueueStorage.recoverRunning()
  if ((await opQueueStorage.expireStaleQueued()) > 0) await giveUpExpiredChanges(context, run, ops)
  await opQueueStorage.releaseImapChanges()
  const waitingSends = sends.filter(({ status }) => status === 'queued')
  const failedSends = sends.filter(({ status }) => status === 'dead')
  const keepingSends = await listSendsWithUnrestoredText(context, run, failedSends)
  await restoreEndedSends(context, run, [...interruptedSends, ...waitingSends, ...keepingSends])
  await restoreDraftsLeftBehind(context, run, saves)
  await opQueueStorage.evictExcessDead()
}

/**
 * Restores drafts whose newest words only the queue has: the process ended just as a message was being taken back, or
 * during an upload of the draft.
 */
const restoreDraftsLeftBehind = async (
  { log }: OpsContext,
  { cache }: OpsRun,
  saves: readonly QueuedOp[],
): Promise<void> => {
  for (const save of saves) {
    const { id, emailId, createdAt } = save
    const data = parsePayload(save)?.apply.isAheadOfDraft === true && composeDataOf(save)
    if (data && emailId)
      await tryOrWarn(
        error => log.warn('draft restore failed', { opId: id, msg: error }),
        () => cache?.restoreDraftContentFromSend(data, emailId, createdAt, []),
      )
  }
}

/**
 * Rolls back the changes that have waited too long, and reports them: their mail is back where it was, and otherwise
 * only a red dot would say why. `before` is the queue as it was before they expired.
 */
const giveUpExpiredChanges = async (
  context: OpsContext,
  run: OpsRun,
  before: readonly QueuedOp[],
): Promise<void> => {
  const { opQueueStorage, cache, onDrainSummary } = run
  const { log } = context
  const waitingIds = before
    .filter(({ opType, status }) => opType !== 'send' && (status === 'queued' || status === 'running'))
    .map(({ id }) => id)
  const expired = (await opQueueStorage.getByIds(waitingIds)).filter(({ status }) => status === 'dead')
  for (const [accountId, ops] of Map.groupBy(expired, op => op.accountId)) {
    const report = new DrainReport({ accountId, onDrainSummary }, log)
    const lease = captureLease(run, accountId)
    for (const op of ops) {
      report.addFailure({ ...op, opType: OP_KINDS[op.opType].ofMessage ?? op.opType }, rejection(NEVER_TRIED))
      const payload = parsePayload(op)
      if (cache && payload)
        await tryOrWarn(
          error => log.warn('rollback of expired change failed', { opId: op.id, msg: error }),
          () => rollBack({ context, cache, op, payload, lease }),
        )
    }
    report.flush()
  }
}

/**
 * Selects the failed sends whose text is not back in a draft. A send that fails while the application quits can no
 * longer write into its draft, which stays hidden.
 */
const listSendsWithUnrestoredText = async (
  { log }: OpsContext,
  { cache }: OpsRun,
  failedSends: readonly QueuedOp[],
): Promise<readonly QueuedOp[]> => {
  const keepingSends: QueuedOp[] = []
  for (const send of failedSends) {
    const { id, emailId } = send
    const isHidden =
      emailId &&
      (await tryOrWarn(
        error => log.warn('isHiddenDraft failed', { opId: id, msg: error }),
        () => cache?.isHiddenDraft(emailId),
      ))
    if (!emailId || isHidden) keepingSends.push(send)
  }
  return keepingSends
}

/** Recovers the queue when the database thread has been replaced while the workers live on. Never fails. */
export const recoverAfterRestart = async (context: OpsContext): Promise<void> => {
  const { run, log } = context
  if (!context.isStarted || !run) return
  let isRecovered = false
  for (let attempt = 1; attempt <= RECOVERY_ATTEMPTS && !isRecovered; attempt++) {
    try {
      log.info('recoverAfterRestart', { total: await rollBackRunning(context, run), attempt })
      isRecovered = true
    } catch (error) {
      log.warn('recoverAfterRestart rollback failed', { attempt, reason: error })
    }
  }
  if (!isRecovered)
    log.error(
      'recoverAfterRestart could not roll back orphan running ops; they recover on next worker restart or app start',
    )
  for (const fiber of context.fibers.values()) fiber.wake()
  context.summary.noteChange()
}

/** Repeats the recovery until the disk can be written, after a start that could not. Never fails. */
export const retryRecovery = async (context: OpsContext, run: OpsRun): Promise<void> => {
  const { clock, delays, log, summary } = context
  let isRecovered = false
  while (!isRecovered) {
    await new Promise<void>(resolve => clock.startTimer(delays.storageMs, resolve))
    if (!context.isStarted || context.run !== run) return
    try {
      await pauseWorkersDuring(context, () => recoverAtStart(context, run))
      isRecovered = true
    } catch (error) {
      log.warn('recovery not written yet', { msg: error })
    }
  }
  summary.noteChange()
}

/** Returns how many rows were running. */
const rollBackRunning = (context: OpsContext, run: OpsRun): Promise<number> =>
  pauseWorkersDuring(context, async () => {
    const changes = await run.opQueueStorage.recoverRunning('skip')
    const sends = await run.opQueueStorage.recoverRunning('quarantine')
    await restoreEndedSends(context, run, sends.interruptedSends)
    return changes.total + sends.total
  })

/**
 * Runs `recover` while no worker sends anything: only then does a row that is marked as running belong to no worker.
 */
const pauseWorkersDuring = async <Result>(
  { fibers }: OpsContext,
  recover: () => Promise<Result>,
): Promise<Result> => {
  const resting = [...fibers.values()]
  try {
    const areIdle = await Promise.all(resting.map(fiber => fiber.pauseForRecovery()))
    if (areIdle.includes(false)) throw new Error('timed out waiting for active send dispatches')
    return await recover()
  } finally {
    for (const fiber of resting) fiber.resumeAfterRecovery()
  }
}

/**
 * Restores the drafts of sends that have ended, and reports the sends. The given rows are as they were before the
 * recovery, without the code of their failure. Some may go on waiting.
 */
const restoreEndedSends = async (
  context: OpsContext,
  run: OpsRun,
  sends: readonly QueuedOp[],
): Promise<void> => {
  for (const send of sends) {
    const present = (await run.opQueueStorage.getById(send.id)) ?? send
    if (present.status === 'queued') continue
    await _restoreFailedSendDraft(context, present)
    await reportEndedSend(context, run, send.id)
  }
}

/** Reports a send that has ended without leaving: its author believes that it has left, and finds only a draft. */
const reportEndedSend = async (
  { log }: OpsContext,
  { opQueueStorage, cache, onDrainSummary }: OpsRun,
  opId: string,
): Promise<void> => {
  const send = await opQueueStorage.getById(opId)
  const emailId = send?.emailId
  // A message without an id cannot become a draft again; the next start tries that once more.
  if (!send || !emailId || !cache?.resolveAccountEmail(send.accountId)) return
  const { accountId, lastError, lastErrorCode } = send
  const warn = (error: unknown) => log.warn('isSendConfirmed failed', { opId, msg: error })
  if (await tryOrWarn(warn, () => cache.isSendConfirmed(emailId))) return
  // The answer to the last attempt may have come too late.
  const isOpen = isMaybeApplied(send) || lastError === ACCOUNT_DISCONNECTED
  const refused = parseRecipientRefusal(lastError)
  const failure = describeSendFailure(send, {
    ...rejection(lastError ?? ''),
    code: lastErrorCode ?? (isOpen ? 'send_outcome_unknown' : undefined),
    ...(refused && { unresolvedRecipients: [{ value: refused }] }),
  })
  callListener(log, 'onDrainSummary', () =>
    onDrainSummary?.({ accountId, groups: [], sendFailures: [failure] }),
  )
}
