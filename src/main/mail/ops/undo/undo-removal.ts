// Undo after an archive or a delete. A removal that is still on the device is cancelled, and one that has reached its
// server is reversed there.

import type {
  QueuedOp,
  UndoOutcome,
  UndoRemovalRequest,
  UndoRemovalResult,
  UndoTarget,
} from '#shared/types/op-queue.ts'
import { assertLease } from '../../sync/write-guards.ts'
import { _trackAction } from '../actions/action-log.ts'
import { listTouchedFolders } from '../commit/commit-targets.ts'
import { trackDiscard } from '../commit/result-telemetry.ts'
import { REMOVAL_OP_TYPES, removalReversible, THREAD_OP_TYPES } from '../op-families.ts'
import { parsePayload } from '../op-payload.ts'
import type { OpsContext, OpsRun } from '../ops-context.ts'
import { _assertStarted } from '../queue-access.ts'
import { _pruneUndoState, type RemovalVerdict } from './removal-ledger.ts'
import { _planRemovalReverse, type ReversePlan } from './reverse-plan.ts'
import { bookUndoneRemoval, isCommitSkipped } from './unread-bookings.ts'

/**
 * What is known about one requested operation before the store is touched. An id without a row is
 * kept, so that the report can count it as a failure.
 */
type Removal = Readonly<{
  opId: string
  /** The row in the queue, or else as the ledger last saw it. */
  row?: QueuedOp
  verdict?: RemovalVerdict
  plan: ReversePlan | null
}>

/**
 * Here `row` is the one the store gave back, if it gave one, and otherwise the one found while
 * planning.
 */
type TakenBack = Removal & Readonly<{ stored: UndoOutcome; wasCommitSkipped: boolean }>

type Ending = 'discarded' | 'reversed' | FailReason
type FailReason = 'unknown_state' | 'no_restore_folder' | 'not_reversible'

/** Undoes removals. When it fails, nothing has changed. */
export const undoRemoval = async (
  context: OpsContext,
  request: UndoRemovalRequest,
): Promise<UndoRemovalResult> => {
  const run = _assertStarted(context)
  // Taken before the first `await`, so that a change of account during the planning is noticed
  // when the targets are built.
  const isAccountCurrent = run.cache?.captureAccountLeaseSnapshot() ?? (() => true)
  // Must come before the planning, or an expired ledger entry could still bring about a reversal.
  _pruneUndoState(context.undo, context.clock.now())
  const removals = await planRemovals(context, run, request)
  const write = () => takeBack(context, run, removals, isAccountCurrent)
  // `write` runs once: inside the fence if there are unread corrections, and directly if there are
  // none.
  const takenBack = await (run.cache?.unreadCorrections?.fenceRawWrite(write) ?? write())

  const { cache } = run
  await Promise.all(
    takenBack.map(async ({ row, stored, wasCommitSkipped }) => {
      if (cache && row && stored.outcome === 'reversed')
        await bookUndoneRemoval(context, cache, { row, reversed: stored, wasCommitSkipped })
    }),
  )
  const returned = takenBack.flatMap(({ row, stored }) =>
    row && stored.outcome === 'reversed' ? row.accountId : [],
  )
  // An account with several reversed removals is handled once, after its bookings are done.
  await Promise.all([...new Set(returned)].map(async accountId => cache?.reassertSnoozes(accountId)))
  showTakenBack(context, run, takenBack)
  return report(context, request, takenBack)
}

const planRemovals = async (
  { undo }: OpsContext,
  { opQueueStorage, cache }: OpsRun,
  { opIds, items = [], thread }: UndoRemovalRequest,
): Promise<readonly Removal[]> => {
  const hints = new Map(items.map(({ emailId, restoreFolderId }) => [emailId, restoreFolderId]))
  const liveRows = new Map((await opQueueStorage.getByIds(opIds)).map(row => [row.id, row]))
  // The set drops repeated ids, so a removal that is named twice is undone and counted once.
  return [...new Set(opIds)].map(opId => {
    const { verdict, row: lastSeen } = undo.removalLedger.get(opId) ?? {}
    const row = liveRows.get(opId) ?? lastSeen
    if (!row) return { opId, plan: null }
    // A row for a single message looks up its own hint. One without an `emailId` stands for a
    // conversation and takes the conversation's hint.
    const hint = row.emailId ? hints.get(row.emailId) : thread?.restoreFolderId
    // The ledger's verdict still counts when the row at hand is an old copy with an earlier
    // status.
    const isKnownApplied = row.status === 'confirmed' || verdict === 'confirmed'
    return { opId, row, verdict, plan: _planRemovalReverse(cache, row, { hint, isKnownApplied }) }
  })
}

const takeBack = async (
  context: OpsContext,
  run: OpsRun,
  removals: readonly Removal[],
  isAccountCurrent: (accountId: string) => boolean,
): Promise<readonly TakenBack[]> => {
  // Planning has waited for the store, and in that time the queue may have been stopped or started
  // anew. This makes sure that the same run is still in place before anything is written.
  assertLease(() => _assertStarted(context) === run)
  // The store would delete any waiting row, also a send or a draft, whose row holds the only copy of its text.
  const targets = removals
    .filter(({ row }) => row && REMOVAL_OP_TYPES.has(row.opType))
    .map(removal => targetOf(removal, isAccountCurrent))
  const outcomes = new Map((await run.opQueueStorage.undoRemovals(targets)).map(one => [one.opId, one]))

  // No `await` from here on: a result that arrives before the marker is set would commit the removal that was just
  // undone.
  const { undo, clock } = context
  return removals.map(removal => {
    const { opId } = removal
    // Operations that were filtered out above have no outcome either. They count as missing, and
    // so a send ends as `unknown_state`.
    const stored = outcomes.get(opId) ?? { opId, outcome: 'missing', row: null }
    const undoneRow = stored.outcome === 'reversed' ? stored.row : null
    // Covers a removal whose result is still to come and one whose commit may be under way. The
    // marker tells either that the removal has been undone.
    if (undoneRow?.status === 'running' || undoneRow?.status === 'confirmed')
      undo.retireMarkers.set(opId, { at: clock.now() })
    if (undoneRow) context.committedThreadMembers.delete(opId)
    const wasCommitSkipped =
      undoneRow !== null && isCommitSkipped(undo, run.cache?.unreadCorrections, undoneRow)
    return { ...removal, row: stored.row ?? removal.row, stored, wasCommitSkipped }
  })
}

/**
 * Turns a plan into what the store needs. A swept removal has no row, so `reverseIfMissing` lets a
 * confirmed or uncertain verdict stand in for it. The folders to restore are left out if the
 * account has changed since the undo began.
 */
const targetOf = (
  { opId, verdict, plan }: Removal,
  isAccountCurrent: (accountId: string) => boolean,
): UndoTarget => ({
  opId,
  reverses: plan?.reverses ?? null,
  reverseIfMissing: verdict === 'confirmed' || verdict === 'uncertain',
  isUncertain: verdict === 'uncertain',
  restore: plan?.restore && isAccountCurrent(plan.restore.accountId) ? plan.restore : undefined,
})

const showTakenBack = (context: OpsContext, { cache }: OpsRun, takenBack: readonly TakenBack[]): void => {
  const changed = takenBack.flatMap(({ row, plan, stored: { outcome } }) => {
    // Failed undos have moved nothing, so their folders need no refresh.
    if (!row || (outcome !== 'discarded' && outcome !== 'reversed')) return []
    const isReversed = outcome === 'reversed'
    const folderIds = [
      ...listTouchedFolders(cache, row, parsePayload(row)?.sourceFolder),
      ...((isReversed && plan?.refreshFolderIds) || []),
    ]
    return { accountId: row.accountId, isReversed, folderIds }
  })
  for (const [accountId, changes] of Map.groupBy(changed, change => change.accountId)) {
    // Folders shared by several removals of an account are refreshed once.
    for (const folderId of new Set(changes.flatMap(change => change.folderIds)))
      cache?.emitFolderRefresh(accountId, folderId)
    // A reversal is a new operation that has to be sent, so the fiber is woken. A cancelled
    // removal leaves nothing to send.
    if (changes.some(change => change.isReversed)) context.fibers.get(accountId)?.wake()
  }
  if (changed.length > 0) context.summary.noteChange()
}

const report = (
  context: OpsContext,
  { kind, opIds, source }: UndoRemovalRequest,
  takenBack: readonly TakenBack[],
): UndoRemovalResult => {
  const counts = { discarded: 0, reversed: 0 }
  const failReasons: FailReason[] = []
  for (const removal of takenBack) {
    const { opId, outcome, row } = removal.stored
    const ending = endingOf(removal)
    // Goes by the store's outcome, not by the ending. A removal that the server refused ends as
    // discarded too, but no row was discarded for it now.
    if (outcome === 'discarded' && row) trackDiscard(context, row)
    if (ending === 'discarded' || ending === 'reversed') counts[ending] += 1
    else {
      failReasons.push(ending)
      context.log.warn('undoRemoval failed', { opId, reason: ending, status: row?.status ?? 'gone' })
    }
  }
  const { discarded, reversed } = counts
  // For one discarded, one reversed and two failed removals the path is `mixed`, while `ok` is
  // false because of the failures.
  const path = pathOf(discarded, reversed, failReasons.length)
  context.log.info('undoRemoval', {
    kind,
    ops: opIds.length,
    discarded,
    reversed,
    failed: failReasons.length,
  })
  const accountIds = [...new Set(takenBack.flatMap(({ row }) => row?.accountId ?? []))]
  // The path is null if the request named no operations, and then no action is tracked.
  if (path)
    _trackAction(context, {
      action: 'removal_undone',
      source,
      scope: scopeOf(takenBack),
      count: opIds.length,
      accountId: accountIds.length === 1 ? accountIds[0] : undefined,
      undoPath: path,
      undoFailReason: failReasons.at(-1),
    })
  return { ok: failReasons.length === 0, path, discarded, reversed }
}

/**
 * Maps the store's outcome to what the user is told. `not_reversible` is split in two: either
 * removals cannot be reversed for this account, or they can but no folder to return to was found.
 */
const endingOf = ({ stored, row, verdict }: TakenBack): Ending => {
  switch (stored.outcome) {
    case 'discarded':
    case 'reversed':
      return stored.outcome
    case 'missing':
      // The server has refused the removal, so there is nothing to take back.
      return verdict === 'rejected' ? 'discarded' : 'unknown_state'
    case 'not_reversible':
      return row && removalReversible(row.accountId) ? 'no_restore_folder' : 'not_reversible'
  }
}

/**
 * Failures decide the path just when nothing was taken back, so a partial success still shows how
 * it was done.
 */
const pathOf = (discarded: number, reversed: number, failed: number): UndoRemovalResult['path'] => {
  if (discarded > 0) return reversed > 0 ? 'mixed' : 'discard'
  if (reversed > 0) return 'reverse'
  return failed > 0 ? 'failed' : null
}

const scopeOf = (takenBack: readonly TakenBack[]) => {
  // A removal without a row fails this test, so an unknown id among conversations makes the scope
  // `batch`. An empty list would pass it, but `report` does not ask for the scope then.
  if (takenBack.every(({ row }) => row && THREAD_OP_TYPES.has(row.opType))) return 'thread'
  return takenBack.length > 1 ? 'batch' : 'single'
}
