import { isRecord, recordOf } from '#shared/outside-values.ts'
import type { OpPayload, QueuedOp } from '#shared/types/op-queue.ts'

type Fields = Readonly<Record<string, unknown>>

/** A stored row may be damaged, so whoever reads a field of `apply` checks it. */
export type StoredPayload = Omit<OpPayload, 'apply'> & Readonly<{ apply: Fields }>

/** Null when the stored text is no payload. */
export const parsePayload = ({ payloadJson }: QueuedOp): StoredPayload | null => {
  try {
    const payload: unknown = JSON.parse(payloadJson)
    return isRecord(payload) ? { ...payload, apply: recordOf(payload.apply) } : null
  } catch {
    return null
  }
}

/** Empty when the row holds no message. */
export const composeFieldsOf = (op: QueuedOp): Fields => recordOf(parsePayload(op)?.apply.composeData)
