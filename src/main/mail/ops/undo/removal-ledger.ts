// What an undo has to know about removals besides their rows: how they have ended, and how far their commit has come.

import { isMaybeApplied, type QueuedOp } from '#shared/types/op-queue.ts'
import type { UnreadCorrectionHooks } from '../cache-bridge.ts'
import type { DispatchResult } from '../dispatch/dispatch-result.ts'
import { REMOVAL_OP_TYPES } from '../op-families.ts'

const RETIRED_MARKER_TTL_MS = 10 * 60_000
const REMOVAL_LEDGER_TTL_MS = 10 * 60_000

export type RemovalVerdict = 'confirmed' | 'rejected' | 'uncertain'

/** Maps the id of a removal to its entry, oldest first. */
type Dated<Entry = object> = Map<string, Readonly<Entry & { at: number }>>

export type UndoState = Readonly<{
  /**
   * Removals that were undone on their way or after it. Their failure is not shown, and their success is not written
   * into the cache.
   */
  retireMarkers: Dated
  removalLedger: Dated<{ verdict: RemovalVerdict; row: QueuedOp }>
  commitsDone: Dated
  /** First commits that failed before they had changed anything. */
  commitsFailed: Dated<{ result: DispatchResult }>
  /** The success of a removal while its commit runs, for an undo that lands meanwhile. */
  retiredResults: Map<string, DispatchResult>
}>

export const createUndoState = (): UndoState => ({
  retireMarkers: new Map(),
  removalLedger: new Map(),
  commitsDone: new Map(),
  commitsFailed: new Map(),
  retiredResults: new Map(),
})

/** Forgets the commits when the queue stops. Markers and verdicts are kept. */
export const forgetCommits = ({ commitsDone, commitsFailed, retiredResults }: UndoState): void => {
  for (const entries of [commitsDone, commitsFailed, retiredResults]) entries.clear()
}

export const _pruneUndoState = (undo: UndoState, now: number): void => {
  dropOlderThan(undo.retireMarkers, now - RETIRED_MARKER_TTL_MS)
  for (const entries of [undo.removalLedger, undo.commitsDone, undo.commitsFailed])
    dropOlderThan(entries, now - REMOVAL_LEDGER_TTL_MS)
}

/** Must be called for every result of a worker, before its commit. */
export const recordResultForUndo = (
  undo: UndoState,
  hooks: UnreadCorrectionHooks | undefined,
  { op, result, at }: Readonly<{ op: QueuedOp; result: DispatchResult; at: number }>,
): void => {
  if (!REMOVAL_OP_TYPES.has(op.opType)) return
  const verdict = verdictOf(op, result)
  if (undo.retireMarkers.has(op.id)) _settleRetiredRemoval(hooks, op.id, result)
  else if (verdict === 'confirmed') undo.retiredResults.set(op.id, result)
  _pruneUndoState(undo, at)
  if (verdict) {
    undo.removalLedger.delete(op.id)
    undo.removalLedger.set(op.id, { verdict, row: op, at })
  }
  if (verdict !== 'confirmed') undo.retireMarkers.delete(op.id)
}

/** Corrects the unread counts after an undone removal, which has no commit that would do so. */
export const _settleRetiredRemoval = (
  hooks: UnreadCorrectionHooks | undefined,
  opId: string,
  result: DispatchResult,
): void => {
  if (result.kind === 'ok') hooks?.settleRetiredRemoval(opId, 'ok', result.timing)
  else hooks?.settleRetiredRemoval(opId, result.kind === 'gone' ? 'gone' : 'failed')
}

/**
 * What the result says about a removal. Null when the request is known not to have had an effect, and will be made
 * again.
 */
const verdictOf = (op: QueuedOp, result: DispatchResult): RemovalVerdict | null => {
  switch (result.kind) {
    case 'ok':
    case 'gone':
      return 'confirmed'
    case 'reject':
      return op.attemptCount === 0 && !isMaybeApplied(op) ? 'rejected' : 'uncertain'
    case 'retry':
      return result.reason !== 'network' || result.maybeSent ? 'uncertain' : null
    case 'auth':
      return null
  }
}

const dropOlderThan = (entries: Dated, time: number): void => {
  for (const [opId, { at }] of entries) {
    if (at >= time) return
    entries.delete(opId)
  }
}
