// Counts the calls between the main process and the others: database threads, windows and pushed events. A busy
// database thread or a huge answer keeps callers waiting while the main loop itself stays healthy, so no hang detector
// notices it.

import { isRecord } from '#shared/outside-values.ts'
import { isRecent } from './clock.ts'
import { getLogger } from './logger.ts'
import { notePressureSlowOp } from './pressure-monitor.ts'

export type Boundary = 'db_rpc' | 'ipc' | 'push'

export type BoundaryRecurrence = Readonly<{
  boundary: Boundary
  op: string
  count: number
  windowMs: number
  lastDurationMs: number
}>

type BoundaryWindow = { count: number; slow: number; maxMs: number; maxKb: number }

/**
 * Reaching either this or `LARGE_BYTES` makes a crossing count as slow.
 */
const SLOW_MS = 1000
const LARGE_BYTES = 5 * 1024 * 1024
const RECURRENCE_COUNT = 5
const RECURRENCE_WINDOW_MS = 600_000
/**
 * Limits the memory of `slowTimes`. Once it is full, operations not yet in it are not watched for
 * recurrence, while known ones still are.
 */
const MAXIMUM_RECURRENCE_KEYS = 200
const MAXIMUM_ESTIMATE_DEPTH = 3
const UNKNOWN_ELEMENT_BYTES = 256

const log = getLogger('main')
const emptyWindow = (): BoundaryWindow => ({ count: 0, slow: 0, maxMs: 0, maxKb: 0 })
const windows: Record<Boundary, BoundaryWindow> = {
  db_rpc: emptyWindow(),
  ipc: emptyWindow(),
  push: emptyWindow(),
}
/**
 * Times of recent slow or large crossings, by keys such as 'ipc:mailListWindowRead'. A list holds
 * at most four, since the fifth empties it.
 */
const slowTimes = new Map<string, number[]>()
/**
 * There is one sink at a time, and setting another replaces it. Without one, a recurrence is just
 * logged.
 */
let recurrenceSink: ((recurrence: BoundaryRecurrence) => void) | undefined

export const setBoundaryRecurrenceSink = (sink: (recurrence: BoundaryRecurrence) => void): void => {
  recurrenceSink = sink
}

/** Estimates a size quickly: of a list, only the first element counts. */
export const estimatePayloadBytes = (payload: unknown, depth = 0): number => {
  if (payload === null || payload === undefined) return 0
  // Counts two bytes for each UTF-16 unit, so 'abc' gives 6.
  if (typeof payload === 'string') return payload.length * 2
  if (typeof payload !== 'object') return 8
  // Must come before the general case, which would walk through a typed array element by element.
  if (payload instanceof ArrayBuffer || ArrayBuffer.isView(payload)) return payload.byteLength
  // [1, 2, 3] gives 2 bytes for '1' times 3, which is 6.
  if (Array.isArray(payload)) return payload.length === 0 ? 2 : elementBytes(payload[0]) * payload.length
  // A record starts at 64 bytes, and its keys are not counted: { list: [1, 2] } gives 64 + 4 = 68.
  return Object.values(payload).reduce((sum: number, value) => sum + memberBytes(value, depth), 64)
}

const memberBytes = (value: unknown, depth: number): number => {
  const isSmall = typeof value !== 'string' && typeof value !== 'object'
  // Numbers, booleans and empty values count a flat 32 as members. So does a record nested too
  // deep, which also ends the walk through records that contain themselves.
  if (isSmall || value === null || (isRecord(value) && depth >= MAXIMUM_ESTIMATE_DEPTH)) return 32
  return estimatePayloadBytes(value, depth + 1)
}

const elementBytes = (element: unknown): number => {
  try {
    // A function or undefined gives undefined here instead of text. A bigint or a cycle throws.
    // Both end as 256 bytes.
    const text: string | undefined = JSON.stringify(element)
    return text === undefined ? UNKNOWN_ELEMENT_BYTES : text.length * 2
  } catch {
    return UNKNOWN_ELEMENT_BYTES
  }
}

/** `queueDepth` is the number of calls that already waited when this one was sent. */
export const recordBoundary = (
  boundary: Boundary,
  op: string,
  durationMs: number,
  payloadBytes: number,
  queueDepth?: number,
): void => {
  const window = windows[boundary]
  const payloadKb = Math.round(payloadBytes / 1024)
  window.count += 1
  window.maxMs = Math.max(window.maxMs, durationMs)
  window.maxKb = Math.max(window.maxKb, payloadKb)
  // A call of 999 ms with a small answer stops here: it is in the count and the highest values,
  // but not among the slow ones.
  if (durationMs < SLOW_MS && payloadBytes < LARGE_BYTES) return

  window.slow += 1
  const depth = queueDepth === undefined ? '' : ` queue_depth:${queueDepth}`
  log.warn(
    `[Boundary] boundary_slow boundary:${boundary} op:${op} duration_ms:${Math.round(durationMs)} payload_kb:${payloadKb}${depth}`,
  )
  const now = Date.now()
  noteRecurrence(boundary, op, durationMs, now)
  // A large but quick crossing is logged and counted as slow, yet not passed on as a slow
  // operation.
  if (durationMs >= SLOW_MS) notePressureSlowOp(boundary, now, durationMs)
}

const noteRecurrence = (boundary: Boundary, op: string, durationMs: number, now: number): void => {
  const key = `${boundary}:${op}`
  if (!slowTimes.has(key) && slowTimes.size >= MAXIMUM_RECURRENCE_KEYS) return
  const recent = (slowTimes.get(key) ?? []).filter(time => isRecent(time, now, RECURRENCE_WINDOW_MS))
  // Four recent times and the present one make five.
  const isRecurring = recent.length + 1 >= RECURRENCE_COUNT
  // Emptied on a report, so the next one needs five more slow crossings.
  slowTimes.set(key, isRecurring ? [] : [...recent, now])
  if (!isRecurring) return

  const lastDurationMs = Math.round(durationMs)
  log.warn('[Boundary] boundary_recurring', {
    boundary,
    op,
    count: RECURRENCE_COUNT,
    windowMs: RECURRENCE_WINDOW_MS,
    lastDurationMs,
  })
  recurrenceSink?.({
    boundary,
    op,
    count: RECURRENCE_COUNT,
    windowMs: RECURRENCE_WINDOW_MS,
    lastDurationMs,
  })
}

/** Returns the figures since the last call. Only the heartbeat may call this, because the figures are reset. */
export const drainBoundaryStats = (): Record<string, number> => {
  const stats: Record<string, number> = {}
  for (const [boundary, window] of Object.entries(windows)) {
    stats[`${boundary}_calls`] = window.count
    stats[`${boundary}_slow`] = window.slow
    stats[`${boundary}_max_ms`] = Math.round(window.maxMs)
    stats[`${boundary}_max_kb`] = window.maxKb
    // Resets the object in place, as `windows` keeps the same three. `slowTimes` is left alone, so
    // a recurrence can span several drains.
    Object.assign(window, emptyWindow())
  }
  return stats
}
