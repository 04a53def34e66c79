// "Mark all read" writes no cached message. Its row in the queue is a mask over the folder: everything up to the
// watermark reads as read while the row lives, and there is nothing to roll back when it goes.

import { folderForLog } from '#shared/telemetry/values.ts'
import type { ActiveFolderRead } from '#shared/types/op-queue.ts'
import { parsePayload } from '../op-payload.ts'
import type { OpsContext } from '../ops-context.ts'
import { _wakeAccount } from '../queue-access.ts'
import { _logEnqueueResult } from './action-log.ts'
import { type AccountAction, beginAction, refreshAndWake, removalHold } from './action-steps.ts'
import { _assertGroupOpSupported } from './guards.ts'

export type FolderReadInput = Readonly<{
  accountId: string
  folderId: string
  /** Messages dated at or before it count as read. Epoch milliseconds, like `clickedAt`. */
  watermarkDateTs: number
  clickedAt: number
  provider?: string
  /** "aggregate" when the click was in the view of all accounts. */
  scope?: string
  source?: string
}>

export const markFolderRead = async (context: OpsContext, input: FolderReadInput): Promise<void> => {
  const { accountId, folderId, watermarkDateTs, clickedAt, provider, scope, source } = input
  const action = beginAction(context, accountId)
  const opType = 'mark-folder-read'
  await _assertGroupOpSupported(context, {
    accountId,
    opType,
    operandFolder: folderId,
    source,
    scope: 'batch',
  })
  await clearUnreadMarks(action, folderId, watermarkDateTs)
  const apply = { folderId, watermarkDateTs, clickedAt, scope }
  const hold = await holdBehindRemovals(action, folderId)
  const result = await action.enqueue({ accountId, emailId: null, opType, apply, ...hold })
  _logEnqueueResult(context, opType, accountId, folderForLog(folderId), result)
  context.telemetry.markAllReadStarted({ folder: folderId, provider, accountId, scope })
  refreshAndWake(action, [folderId])
}

/**
 * Marks mail as read that the user had marked as unread before the click, because such a mark shows through the mask. A
 * mark after the click stays.
 */
const clearUnreadMarks = async (
  { run: { opQueueStorage }, accountId, admit }: AccountAction,
  folderId: string,
  watermarkDateTs: number,
): Promise<void> => {
  const emailIds = await opQueueStorage.listMarkedUnreadIds(accountId, folderId, watermarkDateTs)
  if (emailIds.length === 0) return
  const apply = { isRead: true }
  await opQueueStorage.enqueueAll(
    emailIds.map(emailId => admit({ accountId, emailId, opType: 'mark-read', apply })),
  )
}

/**
 * Lets removals that can still be undone leave first. Until then their mail lies in the folder on the server, and would
 * be marked as read with the rest.
 */
const holdBehindRemovals = async (
  action: AccountAction,
  folderId: string,
): Promise<ReturnType<typeof removalHold>> => {
  const waiting = await action.run.opQueueStorage.listOutbox(action.accountId)
  const isBehind = waiting.some(op => op.status === 'queued' && parsePayload(op)?.sourceFolder === folderId)
  return isBehind ? removalHold(action) : {}
}

/** Removes the masks of the folder early, once nothing unread is left under them. Returns their number. */
export const releaseFolderReadOps = async (
  context: OpsContext,
  accountId: string,
  folderId: string,
): Promise<number> => {
  const { run, isStarted } = context
  if (!isStarted || !run) return 0
  const masks = (await run.opQueueStorage.listOutbox(accountId)).filter(
    op => op.opType === 'mark-folder-read' && parsePayload(op)?.apply.folderId === folderId,
  )
  if (masks.length === 0) return 0
  for (const { id } of masks) await run.opQueueStorage.remove(id)
  context.telemetry.markAllReadResidual({
    folder: folderId,
    accountId,
    residualCount: 0,
    fuseTriggered: false,
  })
  run.cache?.emitFolderRefresh(accountId, folderId)
  _wakeAccount(context, accountId)
  return masks.length
}

/** Lists the masks that hold at the moment, newest first. Never fails. */
export const listActiveFolderReadOps = async (
  { run, isStarted, log }: OpsContext,
  accountId: string,
): Promise<readonly ActiveFolderRead[]> => {
  if (!isStarted || !run) return []
  try {
    return await run.opQueueStorage.listActiveFolderReadOps(accountId)
  } catch (error) {
    log.warn('listActiveFolderReadOps failed', { accountId, msg: error })
    return []
  }
}

/**
 * Marks masked mail as read before it leaves its folder. The mask belongs to the folder, so a message that leaves it
 * would be unread again. Each masked one gets a change of its own, ahead of the move. Never fails.
 */
export const _settleFolderMaskBeforeMoveOut = async (
  { context: { log }, run, accountId, enqueue }: AccountAction,
  emailIds: readonly string[],
  accountEmail: string | undefined,
): Promise<void> => {
  if (emailIds.length === 0) return
  const maskedIds = await run.opQueueStorage.listFolderMaskedEmailIds(accountId, emailIds).catch(error => {
    log.warn('folder-mask settle probe failed', { accountId, msg: error })
    return []
  })
  for (const emailId of maskedIds) {
    await enqueue({ accountId, emailId, opType: 'mark-read', apply: { isRead: true }, accountEmail }).catch(
      error => log.warn('folder-mask settle enqueue failed', { emailId, msg: error }),
    )
  }
  if (maskedIds.length > 0)
    log.info('folder-mask settled before move-out', { accountId, count: maskedIds.length })
}
