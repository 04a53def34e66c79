// Start, stop, and the last pass before the application quits.

import { isOutlookAccountId } from '#shared/mail/account-ids.ts'
import { Semaphore } from '#shared/semaphore.ts'
import type { OpType } from '#shared/types/op-kinds.ts'
import type { QueuedOp } from '#shared/types/op-queue.ts'
import { isUnwritable } from '../database/unwritable.ts'
import { endOutdatedCovers } from './commit/confirmed-sweep.ts'
import { NetworkStateMonitor } from './network/network-gate.ts'
import type { OpsContext, OpsRun, OpsStartOptions, OpsSyncHooks } from './ops-context.ts'
import { callListener, tryOrWarn } from './queue-log.ts'
import { recoverAtStart, retryRecovery } from './recovery.ts'
import { DraftTurns } from './sending/draft-turns.ts'
import { EmailIdAliases } from './sending/email-id-aliases.ts'
import { forgetCommits } from './undo/removal-ledger.ts'
import { type AccountWorkerFiber, DISPATCH_BUDGET_MS } from './worker/account-worker.ts'
import { KeyedMutex } from './worker/keyed-mutex.ts'

const GLOBAL_DISPATCH_CONCURRENCY = 6
const QUIT_WAIT_MS = 5000
const TAKE_BACK_WAIT_MS = 1000

/** Starts the queue without any worker: the accounts are registered afterwards. */
export const startQueue = async (context: OpsContext, options: OpsStartOptions): Promise<void> => {
  if (context.isStarted) return
  const run = createRun(context, options)
  context.run = run
  let isRecovered = true
  try {
    await recoverAtStart(context, run)
  } catch (error) {
    if (!isUnwritable(error)) {
      endRun(context, run)
      throw error
    }
    // The start continues after a failure: without a queue the mailbox would not open, and stored mail can be read even
    // on a full disk.
    context.log.warn('recovery not written yet', { msg: error })
    isRecovered = false
  }
  await tryOrWarn(
    error => context.log.warn('listMovedIds failed', { msg: error }),
    async () => context.movedIds.add(await run.opQueueStorage.listMovedIds()),
  )
  await context.summary.refresh()
  context.isStarted = true
  context.log.info('Started', { semaphoreMax: GLOBAL_DISPATCH_CONCURRENCY })
  installHooks(context, run)
  if (!isRecovered) void retryRecovery(context, run)
  if (run.bootProbe) void run.monitor.startProbe(run.bootProbe)
}

export const stopQueue = async (context: OpsContext): Promise<void> => {
  const { run, log } = context
  if (!context.isStarted || !run) return
  context.isStarted = false
  for (const uninstall of run.uninstallers.toReversed()) callListener(log, 'sync hook uninstaller', uninstall)
  const fibers = [...context.fibers.values()]
  context.fibers.clear()
  await Promise.all(fibers.map(fiber => fiber.stop(undefined, 'quit')))
  endRun(context, run)
  forgetCommits(context.undo)
  context.resultGroups.clear()
  context.committedThreadMembers.clear()
  context.reportedOutsideInbox.clear()
  log.info('Stopped')
}

/**
 * Sends the changes that the user could still undo, and those that only wait behind another change, instead of leaving
 * them to the next start. Returns how many changes could still be undone. Never fails.
 */
export const flushHeldOps = async ({ run, fibers, log }: OpsContext): Promise<number> => {
  if (!run) return 0
  const storage = run.opQueueStorage
  try {
    const released = (await storage.releaseHeldSends()) + (await storage.releaseHeldRemovals())
    if (released > 0) log.info('flushHeldOps', { released })
    const drainDue = async ([accountId, fiber]: readonly [string, AccountWorkerFiber]) => {
      if (await storage.pickNext(accountId)) await fiber.drainNow()
    }
    await Promise.all([...fibers].map(drainDue))
    return released
  } catch (error) {
    log.warn('flushHeldOps failed', { msg: error })
    return 0
  }
}

/** Sends everything that waits, also what the user could still undo: the account or its user is about to leave. */
export const drainAccount = async ({ run, fibers, log }: OpsContext, accountId: string): Promise<void> => {
  const storage = run?.opQueueStorage
  const warn = (error: unknown) => log.warn('drainAccount release failed', { accountId, msg: error })
  const waiting = await tryOrWarn(warn, async () => {
    await storage?.releaseHeldSends(accountId)
    await storage?.releaseHeldRemovals(accountId)
    return storage?.listOutbox(accountId)
  })
  // A message with large attachments gets more time, or its upload would be cut off.
  await fibers.get(accountId)?.drainNow(waiting?.some(isUnsentMessage) ? DISPATCH_BUDGET_MS : undefined)
}

/** Whether a message still has to leave. One that has failed for good is a draft again. */
const isUnsentMessage = ({ opType, status }: QueuedOp): boolean =>
  opType === 'send' && (status === 'queued' || status === 'running')

/**
 * Sends what waits before a sign-out. The rest reaches the server only when the same user is back. When a message is
 * among it, the user is asked first, and false is returned if they stay. Never fails.
 */
export const finishForSignOut = async (
  context: OpsContext,
  confirmUnsentMail: () => Promise<boolean>,
): Promise<boolean> => {
  await Promise.all(context.fibers.keys().map(accountId => drainAccount(context, accountId)))
  const waiting = await tryOrWarn(
    error => context.log.warn('finishForSignOut read failed', { msg: error }),
    () => context.run?.opQueueStorage.listOutbox(),
  )
  if (waiting?.some(isUnsentMessage) && !(await confirmUnsentMail())) return false
  await finishForQuit(context)
  return true
}

/**
 * Begins no new request and waits for those on their way. A closed mailbox could neither learn the new id of an
 * uploaded draft nor remove the draft of a message that has left.
 */
const finishDispatches = async ({ fibers }: OpsContext): Promise<void> => {
  await Promise.all([...fibers.values()].map(fiber => fiber.pauseForRecovery(QUIT_WAIT_MS)))
}

/**
 * The last step before the mailbox closes for a quit or a sign-out. A message with large files is not cut off but taken
 * back, and leaves at the next start.
 */
export const finishForQuit = async (context: OpsContext): Promise<void> => {
  await finishDispatches(context)
  const fibers = [...context.fibers.values()].filter(fiber => fiber.isInFlight())
  if (fibers.length === 0) return
  context.run?.api?.abandonNativeSends()
  await Promise.all(fibers.map(fiber => fiber.pauseForRecovery(TAKE_BACK_WAIT_MS)))
}

const createRun = ({ logger, log, clock, fileIds }: OpsContext, options: OpsStartOptions): OpsRun => {
  const { onNetworkStateChanged, onBootTransportStall } = options
  const monitor = new NetworkStateMonitor({ logger, clock, onBootTransportStall })
  if (onNetworkStateChanged) {
    monitor.onChange(onNetworkStateChanged)
    callListener(log, 'onNetworkStateChanged', () => onNetworkStateChanged(monitor.state()))
  }
  const semaphore = new Semaphore(GLOBAL_DISPATCH_CONCURRENCY)
  const emailIdAliases = new EmailIdAliases(clock)
  return {
    ...options,
    monitor,
    semaphore,
    lock: new KeyedMutex(),
    emailIdAliases,
    fileIds,
    draftTurns: new DraftTurns(emailIdAliases, log),
    unansweredDrafts: new Map(),
    keptTexts: new Set(),
    recoveringSendIds: new Set(),
    uninstallers: [],
  }
}

const endRun = (context: OpsContext, run: OpsRun): void => {
  run.monitor.dispose()
  if (context.run === run) context.run = undefined
}

const installHooks = (context: OpsContext, run: OpsRun): void => {
  const { log, summary } = context
  const { opQueueStorage, installSyncHooks, installStorageOverlay, uninstallers } = run
  const onEmailHardDeleted = (emailId: string, accountId: string | null): void => {
    // A save that was queued during the deletion contains the newest text. The feed of an Outlook folder also reports
    // mail as deleted that another device has moved, and its marks still hold there.
    const keptTypes: readonly OpType[] = isOutlookAccountId(accountId)
      ? ['send', 'draft-upsert', 'mark-read', 'star']
      : ['send', 'draft-upsert']
    opQueueStorage.removeAllForEmail(emailId, accountId ?? undefined, keptTypes).then(
      removed => removed > 0 && summary.noteChange(),
      (error: unknown) => log.warn('removeAllForEmail failed', { emailId, reason: error }),
    )
  }
  const hooks: OpsSyncHooks = {
    onEmailHardDeleted,
    beforeFeedNews: (...news) => endOutdatedCovers(context, ...news),
  }
  if (installSyncHooks)
    callListener(log, 'installSyncHooks', () => uninstallers.push(installSyncHooks(hooks)))
  if (installStorageOverlay)
    callListener(log, 'installStorageOverlay', () => uninstallers.push(installStorageOverlay(opQueueStorage)))
}
