import { isRecord, parseRecord, recordOf } from '#shared/outside-values.ts'
import { stringsIn } from '#shared/read-fields.ts'
import type { ComposeEmailData } from '#shared/types/compose.ts'
import type { OpPayload, QueuedOp } from '#shared/types/op-queue.ts'

type Fields = Readonly<Record<string, unknown>>

/** The payload of a stored change. The row may be damaged, so each field of `apply` is checked where it is read. */
export type StoredPayload = Omit<OpPayload, 'apply'> & Readonly<{ apply: Fields }>

/** Returns null when the stored text is no payload. */
export const parsePayload = ({ payloadJson }: QueuedOp): StoredPayload | null => {
  const payload = parseRecord(payloadJson)
  return payload ? { ...payload, apply: recordOf(payload.apply) } : null
}

/** The fields of the message in the row. Empty when the row holds none. */
export const composeFieldsOf = (op: QueuedOp): Fields => recordOf(parsePayload(op)?.apply.composeData)

/** Digests of the texts that the draft of a send has held before. */
export const formerTextsOf = (op: QueuedOp): readonly string[] =>
  stringsIn(recordOf(parsePayload(op)?.apply.unsaved).digests)

/**
 * The message in the row, with the id that its draft has now: a renaming changes the row, not its payload. Null when
 * the row holds no message.
 */
export const composeDataOf = (op: QueuedOp): ComposeEmailData | null => {
  const stored = parsePayload(op)?.apply.composeData
  if (!isRecord(stored)) return null
  return { ...(stored as ComposeEmailData), ...(op.emailId && { emailId: op.emailId }) }
}
