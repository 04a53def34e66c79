// Records when a change reached the mail provider. Unread counts that were computed after it was accepted
// include it, those from before it was sent do not, and for those in between nobody knows.

import { asAbsoluteIso } from '#main/foundation/absolute-time.ts'
import { finiteNumber, recordOf, wireText } from '#shared/read-fields.ts'

/** Epoch milliseconds. The first is never later than the second. */
export type WriteTiming = Readonly<{ providerRequestStartedAt: number; acceptedAt: number }>

const timings = new WeakMap<readonly unknown[], WriteTiming>()

/**
 * Returns a copy of the list that carries the timing. A further copy does not: read the timing before
 * spreading or posting the list.
 */
export const stampWriteTiming = <Item>(
  list: readonly Item[],
  timing: WriteTiming | undefined,
): readonly Item[] => {
  const stamped = [...list]
  if (timing) timings.set(stamped, timing)
  return stamped
}

export const writeTimingOf = (list: readonly unknown[]): WriteTiming | undefined => timings.get(list)

let latestDeviceTime = 0

/**
 * Returns a time for changes and counts that this device makes directly. Each is later than the one before,
 * even when the system's clock is set back: otherwise no count would be new enough until the clock had
 * caught up.
 */
export const takeDeviceTime = (): number => {
  latestDeviceTime = Math.max(latestDeviceTime + 1, Date.now())
  return latestDeviceTime
}

export const timingSince = (issuedAt: number): WriteTiming => ({
  providerRequestStartedAt: issuedAt,
  acceptedAt: takeDeviceTime(),
})

export const parseWriteTiming = (answer: unknown): WriteTiming | undefined => {
  const providerRequestStartedAt = readEpochMs(recordOf(answer).provider_request_started_at)
  const acceptedAt = readEpochMs(recordOf(answer).accepted_at)
  if (providerRequestStartedAt === undefined || acceptedAt === undefined) return undefined
  return providerRequestStartedAt <= acceptedAt ? { providerRequestStartedAt, acceptedAt } : undefined
}

/** Returns when each account's provider was asked for the unread counts of an answer. */
export const parseComputedAt = (answer: unknown): Readonly<Record<string, number>> =>
  Object.fromEntries(
    Object.entries(recordOf(recordOf(answer).computed_at)).flatMap(([accountId, time]) => {
      const ms = readEpochMs(time)
      return ms === undefined ? [] : [[accountId, ms]]
    }),
  )

const readEpochMs = (time: unknown): number | undefined => {
  const text = wireText(time).trim()
  if (/^\d+$/.test(text)) return finiteNumber(Number(text))
  return finiteNumber(time) ?? finiteNumber(Date.parse(asAbsoluteIso(text) ?? ''))
}
