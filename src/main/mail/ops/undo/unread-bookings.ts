// Keeps the unread counts of folders right while the server catches up with an undo.

import { filledText } from '#shared/read-fields.ts'
import type { QueuedOp, UndoOutcome } from '#shared/types/op-queue.ts'
import type { OpsCacheBridge, UnreadCorrectionHooks, UnreadTarget } from '../cache-bridge.ts'
import { _resolveCommitTargetFolder } from '../commit/commit-targets.ts'
import { parsePayload, type StoredPayload } from '../op-payload.ts'
import type { OpsContext } from '../ops-context.ts'
import { tryOrWarn } from '../queue-log.ts'
import { _settleRetiredRemoval, type UndoState } from './removal-ledger.ts'
import { snapshotMembersOf } from './reverse-plan.ts'

type Reversed = Extract<UndoOutcome, { outcome: 'reversed' }>

/** A step of the undo, with the mail that it brings to its final folder. */
type Leg = Readonly<{ opId: string; target: UnreadTarget; isOfThread: boolean }>

/** Whether the cache still holds the mail in its source folder, although the server may have moved it. */
export const isCommitSkipped = (
  { commitsDone, commitsFailed }: UndoState,
  hooks: UnreadCorrectionHooks | undefined,
  { id, status }: QueuedOp,
): boolean => {
  if (status !== 'confirmed') return status === 'running'
  return commitsFailed.has(id) || (hooks?.isCommitHeld(id) === true && !commitsDone.has(id))
}

/** Tells the unread counts what an undo changes. Never fails. */
export const bookUndoneRemoval = async (
  context: OpsContext,
  cache: OpsCacheBridge,
  {
    row,
    reversed,
    wasCommitSkipped,
  }: Readonly<{ row: QueuedOp; reversed: Reversed; wasCommitSkipped: boolean }>,
): Promise<void> => {
  const hooks = cache.unreadCorrections
  const payload: StoredPayload = parsePayload(row) ?? { apply: {} }
  const legs = _undoReverseLegs(row, payload, reversed.reverseOps)
  if (!hooks || legs.length === 0) return

  const threadLeg = legs.find(leg => leg.isOfThread)
  const changesByLeg = Map.groupBy(
    reversed.restoreDelta,
    ({ emailId }) => legs.find(leg => leg.target.emailIds.includes(emailId)) ?? threadLeg,
  )
  for (const [leg, delta] of changesByLeg) if (leg) hooks.recordUndoRestore({ opId: leg.opId, delta })

  const sourceFolderId = filledText(payload.apply.physicalSourceFolder) ?? payload.sourceFolder
  if (!wasCommitSkipped || !sourceFolderId) return
  const target = _resolveCommitTargetFolder(cache, row, payload)
  const booking = tryOrWarn(
    error => context.log.warn('undo unread pair not booked', { opId: row.id, msg: error }),
    () =>
      hooks.recordRetiredRemoval({
        removalOpId: row.id,
        sourceFolderId,
        targetFolderIds: target ? [target] : [],
        reverses: legs,
      }),
  )
  const failedCommit = context.undo.commitsFailed.get(row.id)
  context.undo.commitsFailed.delete(row.id)
  if (failedCommit) _settleRetiredRemoval(hooks, row.id, failedCommit.result)
  await booking
}

/** Assigns each message to the last step that names it, and the others to the last step of their conversation. */
const _undoReverseLegs = (
  { accountId }: QueuedOp,
  payload: StoredPayload,
  reverseOps: Reversed['reverseOps'],
): readonly Leg[] => {
  const lastSteps = new Map(reverseOps.map(({ emailId, opId }) => [emailId, opId]))
  return [...lastSteps].map(([emailId, opId]) => {
    if (emailId)
      return { opId, target: { accountId, emailIds: [emailId], threadId: null }, isOfThread: false }
    const emailIds = snapshotMembersOf(payload)
      .map(({ id }) => id)
      .filter(id => !lastSteps.has(id))
    const threadId = emailIds.length === 0 ? (filledText(payload.apply.threadId) ?? null) : null
    return { opId, target: { accountId, emailIds, threadId }, isOfThread: true }
  })
}
