// Gathers what one pass over the queue has achieved, so that the UI is told once and not for each change.

import type { Log } from '#shared/types/log.ts'
import type { OpType } from '#shared/types/op-kinds.ts'
import type {
  DraftSyncState,
  OpErrorClass,
  OpsDrainSuccess,
  OpsDrainSummary,
  QueuedOp,
  SendFailure,
  SendSuccess,
} from '#shared/types/op-queue.ts'
import type { RejectResult } from '../dispatch/dispatch-result.ts'
import { parsePayload } from '../op-payload.ts'
import { callListener } from '../queue-log.ts'
import { describeSend, describeSendFailure } from './send-failure.ts'

export type DrainListeners = Readonly<{
  onDrainSummary?: (summary: OpsDrainSummary) => void
  onDrainSuccess?: (success: OpsDrainSuccess) => void
  onDraftSyncState?: (state: DraftSyncState) => void
}>

type Deps = DrainListeners & Readonly<{ accountId: string; isOpRetired?: (opId: string) => boolean }>

export class DrainReport {
  readonly #deps: Deps
  readonly #log: Log
  readonly #failures: Readonly<{ opType: OpType; errorClass: OpErrorClass }>[] = []
  readonly #successes: Readonly<{ opType: OpType }>[] = []
  readonly #sendFailures: SendFailure[] = []
  readonly #sendSuccesses: SendSuccess[] = []

  constructor(deps: Deps, log: Log) {
    this.#deps = deps
    this.#log = log
  }

  noteStart(op: QueuedOp): void {
    this.#emitDraftSync(op, { state: 'running' })
  }

  /** Reports a draft's save that is to be tried again later: nothing saves the draft meanwhile. */
  noteWait(op: QueuedOp): void {
    this.#emitDraftSync(op, { state: 'queued' })
  }

  addSuccess(op: QueuedOp, missingFiles?: readonly string[]): void {
    if (op.opType === 'send') this.#sendSuccesses.push({ ...describeSend(op), missingFiles })
    else if (isAnnounced(op)) this.#successes.push({ opType: op.opType })
    this.#emitDraftSync(op, { state: 'saved' })
  }

  addFailure(op: QueuedOp, result: RejectResult): void {
    const { id, opType } = op
    const { errorClass } = result
    if (opType === 'send') this.#sendFailures.push(describeSendFailure(op, result))
    else if (this.#deps.isOpRetired?.(id))
      this.#log.info('Failure not surfaced reason:undone', { opId: id, opType })
    else if (!parsePayload(op)?.silentFailure) this.#failures.push({ opType, errorClass })
    this.#emitDraftSync(op, { state: 'failed', errorClass })
  }

  flush(): void {
    const { accountId, onDrainSummary, onDrainSuccess } = this.#deps
    const failed = countAlike(this.#failures.splice(0))
    const sendFailures = this.#sendFailures.splice(0)
    const done = countAlike(this.#successes.splice(0))
    const sendSuccesses = this.#sendSuccesses.splice(0)
    if (failed.length > 0 || sendFailures.length > 0)
      callListener(this.#log, 'onDrainSummary', () =>
        onDrainSummary?.({ accountId, groups: failed, sendFailures }),
      )
    if (done.length > 0 || sendSuccesses.length > 0)
      callListener(this.#log, 'onDrainSuccess', () =>
        onDrainSuccess?.({ accountId, groups: done, sendSuccesses }),
      )
  }

  #emitDraftSync({ opType, emailId }: QueuedOp, state: Pick<DraftSyncState, 'state' | 'errorClass'>): void {
    if (opType !== 'draft-upsert' || !emailId) return
    const { accountId, onDraftSyncState } = this.#deps
    callListener(this.#log, 'onDraftSyncState', () => onDraftSyncState?.({ accountId, emailId, ...state }))
  }
}

/** Joins equal entries into one with their number, in the order of first occurrence. */
const countAlike = <Entry extends object>(entries: readonly Entry[]): (Entry & { count: number })[] =>
  [...Map.groupBy(entries, entry => JSON.stringify(entry)).values()].flatMap(alike =>
    alike[0] ? { ...alike[0], count: alike.length } : [],
  )

/**
 * Whether the user is told of the success. They are not told of an undo: on Gmail it marks the mail as "not spam",
 * which they have never asked for.
 */
const isAnnounced = (op: QueuedOp): boolean => {
  const payload = parsePayload(op)
  return !payload?.silentSuccess && !payload?.undoOf
}
