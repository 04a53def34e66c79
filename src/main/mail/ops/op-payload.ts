import { isRecord, parseRecord, recordOf } from '#shared/outside-values.ts'
import { stringsIn } from '#shared/read-fields.ts'
import type { ComposeEmailData } from '#shared/types/compose.ts'
import type { OpPayload, QueuedOp } from '#shared/types/op-queue.ts'

type Fields = Readonly<Record<string, unknown>>

/** A stored row may be damaged, so whoever reads a field of `apply` checks it. */
export type StoredPayload = Omit<OpPayload, 'apply'> & Readonly<{ apply: Fields }>

/** Null when the stored text is no payload. */
export const parsePayload = ({ payloadJson }: QueuedOp): StoredPayload | null => {
  const payload = parseRecord(payloadJson)
  return payload ? { ...payload, apply: recordOf(payload.apply) } : null
}

/** Empty when the row holds no message. */
export const composeFieldsOf = (op: QueuedOp): Fields => recordOf(parsePayload(op)?.apply.composeData)

/** Digests of what the draft of a send held until then. */
export const formerTextsOf = (op: QueuedOp): readonly string[] =>
  stringsIn(recordOf(parsePayload(op)?.apply.unsaved).digests)

/** Under the id that its draft has now: a renaming changes the row, not its payload. Null when the row holds no message. */
export const composeDataOf = (op: QueuedOp): ComposeEmailData | null => {
  const stored = parsePayload(op)?.apply.composeData
  if (!isRecord(stored)) return null
  return { ...(stored as ComposeEmailData), ...(op.emailId && { emailId: op.emailId }) }
}
