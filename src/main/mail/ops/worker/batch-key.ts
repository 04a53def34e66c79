import { textOf } from '#shared/outside-values.ts'
import type { OpType, QueuedOp } from '#shared/types/op-queue.ts'
import { parsePayload } from '../op-payload.ts'

const BATCHABLE_TYPES: readonly OpType[] = ['mark-read', 'star', 'archive', 'delete-soft', 'move']

export const isBatchable = (opType: OpType): boolean => BATCHABLE_TYPES.includes(opType)

/** Changes of one account that share this key can travel in one call. */
export const coalesceKey = (op: QueuedOp): string => {
  const ownKey = `${op.opType}|${op.id}`
  const apply = parsePayload(op)?.apply
  // A damaged row fails alone, and never takes the flag of its neighbours.
  if (!apply) return ownKey
  switch (op.opType) {
    case 'mark-read':
      return `mark-read|${apply.isRead === true ? 1 : 0}`
    case 'star':
      return `star|${apply.isStarred === true ? 1 : 0}`
    case 'archive':
    case 'delete-soft':
      return op.opType
    case 'move':
      return `move|${textOf(apply.targetFolderId)}`
    default:
      return ownKey
  }
}

/** The leading changes that share a key. Taking later ones too would let them overtake those in between. */
export const headRun = (window: readonly QueuedOp[]): readonly QueuedOp[] => {
  const keys = window.map(coalesceKey)
  const end = keys.findIndex(key => key !== keys[0])
  return end < 0 ? window : window.slice(0, end)
}
