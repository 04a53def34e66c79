// Deletes the rows of confirmed changes. Such a row covers the cached mail for five more minutes; then its change is
// written once more, and the row goes.

import { isImapAccountId } from '#shared/mail/account-ids.ts'
import { filledText } from '#shared/read-fields.ts'
import type { MailNews } from '#shared/types/op-queue.ts'
import { parsePayload } from '../op-payload.ts'
import type { OpsContext, OpsRun } from '../ops-context.ts'
import { tryOrWarn } from '../queue-log.ts'
import { abandonFailedSends } from '../sending/queued-drafts.ts'
import { type CacheWriter, leasedCache } from './cache-writer.ts'
import { replayCommit } from './commit.ts'
import { _resolvePhysicalTargetFolder } from './commit-targets.ts'
import { dropMovedImapMail } from './moved-imap-mail.ts'

type SweptRow = Omit<CacheWriter, 'payload'> & Readonly<{ op: Readonly<{ confirmedAt: number }> }>

/** Sweeps one account, or all. Returns how many rows were deleted. */
export const sweepExpiredConfirmed = async (context: OpsContext, accountId?: string): Promise<number> => {
  const { run, clock, log } = context
  const cache = run?.cache
  if (!context.isStarted || !run || !cache) return 0
  const holdsFor: (accountId: string) => boolean =
    accountId === undefined ? cache.captureAccountLeaseSnapshot() : cache.captureAccountLease(accountId)
  const isCurrent = () => context.run === run && (accountId === undefined || holdsFor(accountId))

  let processed = 0
  for (const op of await run.opQueueStorage.findExpiredConfirmed(clock.now(), accountId)) {
    if (!isCurrent()) return processed
    const lease = () => isCurrent() && holdsFor(op.accountId)
    if (!lease()) continue
    // The server of an IMAP change may have to be asked. Until it can be, the row hides what has left.
    if (isImapAccountId(op.accountId) && run.monitor.dispatchBudget() !== 'all') continue
    if (await sweepRow(run, { context, cache, op, lease })) processed += 1
    else if (!lease()) return processed
  }
  if (processed === 0) return 0
  log.info('sweepExpiredConfirmed', { accountId, processed })
  context.summary.noteChange()
  return processed
}

/**
 * Deletes rows that the change feed has overtaken. A feed that was asked after the server had taken a change knows of
 * it, and of what another device has done since, so the change need not cover the mail any longer. Never fails.
 */
export const endOutdatedCovers = async (
  { run, undo, committedThreadMembers, log, summary }: OpsContext,
  accountId: string,
  askedAt: number,
  news: readonly MailNews[],
): Promise<void> => {
  if (!run) return
  await tryOrWarn(
    error => log.warn('endOutdatedCovers failed', { accountId, msg: error }),
    async () => {
      for (const opId of await run.opQueueStorage.listOutdated(accountId, askedAt, news)) {
        // Without its commit, the cache does not know the change yet.
        if (run.cache?.unreadCorrections?.isCommitHeld(opId) || undo.commitsFailed.has(opId)) continue
        await run.opQueueStorage.remove(opId)
        committedThreadMembers.delete(opId)
        summary.noteChange()
      }
    },
  )
}

/** Returns false when the row stays, also because the lease has ended on the way. */
const sweepRow = async (run: OpsRun, row: SweptRow): Promise<boolean> => {
  const { context, cache, op, lease } = row
  const payload = parsePayload(op)
  const isFolderRead = op.opType === 'mark-folder-read'
  const readFolderId = filledText(payload?.apply.folderId)
  if (isFolderRead && !(await finishUnconfirmedFolderRead(row, readFolderId))) return false
  if (!lease()) return false
  dropOverruledMembers(row)
  if (payload && !isOverruled(row))
    await tryOrWarn(
      error => context.log.warn('sweep re-commit failed', { opId: op.id, opType: op.opType, msg: error }),
      async () => {
        await replayCommit({ ...row, payload })
        context.undo.commitsFailed.delete(op.id)
      },
    )
  if (!lease()) return false
  if (payload && !(await dropMovedImapMail(run, { ...row, payload }))) return false
  if (!lease()) return false
  // No notice offers to undo the deletion any more, and "Retry" would send what the user has thrown away.
  const target = payload && _resolvePhysicalTargetFolder(cache, op, payload)
  const isInTrash = target && target === cache.resolveWellKnownFolderId(op.accountId, 'trash')
  if (isInTrash && op.emailId && !context.undo.retireMarkers.has(op.id))
    await abandonFailedSends(context, run, { emailId: op.emailId, accountId: op.accountId })
  if (!lease()) return false
  await run.opQueueStorage.remove(op.id)
  context.committedThreadMembers.delete(op.id)
  if (isFolderRead && lease()) cache.emitFolderRefresh(op.accountId, readFolderId ?? null)
  return true
}

/**
 * Whether the change feed has reported the mail since. It then lies as its server has it, and the change would take
 * back what another device has done after it.
 */
const isOverruled = ({ context, cache, op }: SweptRow): boolean =>
  op.emailId !== null &&
  cache.hasFeedNewsSince(op.emailId, op.confirmedAt) &&
  !context.undo.retireMarkers.has(op.id)

/** Drops the members of a changed conversation that the change feed has reported since. */
const dropOverruledMembers = ({ context, cache, op }: SweptRow): void => {
  const members = context.committedThreadMembers.get(op.id)
  for (const emailId of members ?? [])
    if (cache.hasFeedNewsSince(emailId, op.confirmedAt)) members?.delete(emailId)
}

/**
 * Repairs the cache before the mask of a folder falls that no sync has shown as read in time. False when that was not
 * possible.
 */
const finishUnconfirmedFolderRead = async (
  row: Omit<CacheWriter, 'payload'>,
  folderId?: string,
): Promise<boolean> => {
  const { context, cache, op } = row
  const { accountId } = op
  let residualCount = 0
  if (folderId) {
    const subject = { accountId, folderId }
    const isRepaired = await tryOrWarn(
      error => context.log.warn('fuse repair failed', subject, { msg: error }),
      async () => {
        await leasedCache(row).repairFolderReadOnFuse(accountId, folderId)
        return true
      },
    )
    if (!isRepaired) return false
    const count = () => cache.countFolderReadResidual(accountId, folderId)
    residualCount =
      (await tryOrWarn(error => context.log.warn('residual count failed', subject, { msg: error }), count)) ??
      -1
  }
  context.telemetry.markAllReadResidual({ folder: folderId, accountId, residualCount, fuseTriggered: true })
  return true
}
