import { textOf } from '#shared/outside-values.ts'
import { OP_KINDS, type OpType } from '#shared/types/op-kinds.ts'
import type { QueuedOp } from '#shared/types/op-queue.ts'
import { parsePayload } from '../op-payload.ts'

export const isBatchable = (opType: OpType): boolean => OP_KINDS[opType].isBatched === true

/** Changes of one account that share this key can travel in one call. */
export const coalesceKey = (op: QueuedOp): string => {
  const { opType } = op
  const apply = parsePayload(op)?.apply
  // A damaged row fails alone, and never takes the flag of its neighbours.
  if (!apply || !isBatchable(opType)) return `${opType}|${op.id}`
  if (opType === 'mark-read') return `mark-read|${apply.isRead === true ? 1 : 0}`
  if (opType === 'star') return `star|${apply.isStarred === true ? 1 : 0}`
  return opType === 'move' ? `move|${textOf(apply.targetFolderId)}` : opType
}

/** Returns the leading changes that share a key. Taking later ones too would let them overtake those in between. */
export const selectLeadingBatch = (window: readonly QueuedOp[]): readonly QueuedOp[] => {
  const keys = window.map(coalesceKey)
  const end = keys.findIndex(key => key !== keys[0])
  return end < 0 ? window : window.slice(0, end)
}
