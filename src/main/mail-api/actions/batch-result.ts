import { isRecord } from '#shared/outside-values.ts'
import {
  filledText,
  finiteNumber,
  recordOf,
  textOrNull,
  type WireRecord,
  wireBoolean,
  wireList,
} from '#shared/read-fields.ts'
import type { BatchFailure } from '#shared/types/mail-changes.ts'
import { parseWriteTiming, type WriteTiming } from './write-timing.ts'

export type MovedMessage = Readonly<{
  /** The new id. Absent when the mail server did not send it. */
  id?: string | undefined
  folderId: string
  /** False for a message that was there already. */
  didMove: boolean
}>

/** Result of a batch. A message in neither list got no answer, and must be tried again. */
export type BatchActionResult = {
  readonly success: string[]
  readonly failed: BatchFailure[]
  /** Keyed by the old id. Only for moves that this device made directly. */
  moved?: Readonly<Record<string, MovedMessage>>
  /** Timing of every success that has none of its own. */
  readonly timing?: WriteTiming | undefined
  timingByEmailId?: Readonly<Record<string, WriteTiming>>
}

/**
 * Adds a part to the target and returns the target. The timing of the part is then stored with each of its
 * successes.
 */
export const mergeBatchResult = (target: BatchActionResult, part: BatchActionResult): BatchActionResult => {
  target.success.push(...part.success)
  target.failed.push(...part.failed)
  if (part.moved) target.moved = { ...target.moved, ...part.moved }
  const { timing } = part
  const timings = {
    ...(timing && Object.fromEntries(part.success.map(emailId => [emailId, timing]))),
    ...part.timingByEmailId,
  }
  if (Object.keys(timings).length > 0) target.timingByEmailId = { ...target.timingByEmailId, ...timings }
  return target
}

export const parseBatchAnswer = (answer: WireRecord): BatchActionResult => {
  const results = recordOf(answer.results)
  const successes = wireList(results.success)
  const timing = parseWriteTiming(answer)
  const ownTimings = successes.flatMap(entry => {
    const emailId = emailIdOf(entry)
    const ownTiming = parseWriteTiming(entry)
    return emailId && ownTiming ? [[emailId, ownTiming] as const] : []
  })
  return {
    success: successes.flatMap(entry => emailIdOf(entry) ?? []),
    failed: wireList(results.failed).flatMap(entry => parseFailure(entry) ?? []),
    ...(timing && { timing }),
    ...(ownTimings.length > 0 && { timingByEmailId: Object.fromEntries(ownTimings) }),
  }
}

const emailIdOf = (entry: unknown): string | undefined => filledText(isRecord(entry) ? entry.email_id : entry)

const parseFailure = (entry: unknown): BatchFailure | undefined => {
  const emailId = emailIdOf(entry)
  if (!emailId || !isRecord(entry)) return undefined
  const waitSeconds = finiteNumber(entry.retry_after_seconds)
  return {
    emailId,
    errorCode: textOrNull(entry.error_code) ?? undefined,
    retryable: wireBoolean(entry.retryable),
    recommendedClientAction: textOrNull(entry.recommended_client_action) ?? undefined,
    retryAfterSeconds: waitSeconds !== undefined && waitSeconds >= 0 ? waitSeconds : undefined,
    message: textOrNull(entry.error) ?? textOrNull(entry.reason) ?? undefined,
  }
}
