import { parseJson, recordOf } from '#shared/outside-values.ts'
import { ANONYMOUS_OK_EVENTS } from '#shared/telemetry/event-sets.ts'
import type { Log } from '#shared/types/log.ts'
import type { TrackingEvent } from './event-buffer.ts'

/**
 * The result of an upload. "auth" and "retry" keep the batch; "split" means that it was too large; "anon-partial" means
 * that only events which need no session were accepted.
 */
export type UploadOutcome = 'delivered' | 'discarded' | 'auth' | 'retry' | 'split' | 'anon-partial'

export type UploadAnswer = Readonly<{ status: number; body: unknown }>

export const isAnonymousOk = (event: TrackingEvent): boolean => ANONYMOUS_OK_EVENTS.has(event.event_name)

export const classifyAnswer = (
  { status, body }: UploadAnswer,
  batch: readonly TrackingEvent[],
  log: Log,
): UploadOutcome => {
  const size = { batchSize: batch.length }
  if (status >= 200 && status < 300) return classifyCounts(body, batch, log)
  if (status === 401 || status === 403) {
    log.warn('[Tracking] Flush unauthorized', { status, ...size, keepingEvents: true })
    return 'auth'
  }
  if (status === 413) return 'split'
  if (status === 408 || status === 429) return 'retry'
  if (status >= 400 && status < 500) {
    log.warn('[Tracking] Batch discarded', { status, ...size })
    return 'discarded'
  }
  log.error('[Tracking] Flush HTTP error', { status, ...size })
  return 'retry'
}

/** Even a success can say that events were dropped. Only their number shows which ones. */
const classifyCounts = (body: unknown, batch: readonly TrackingEvent[], log: Log): UploadOutcome => {
  const { accepted, dropped } = readUploadCounts(body, batch)
  if (dropped <= 0) return 'delivered'
  if (accepted === 0) {
    log.warn('[Tracking] Flush all-dropped', { batchSize: batch.length, keepingEvents: true })
    return 'auth'
  }
  const anonymous = batch.filter(isAnonymousOk).length
  if (anonymous === batch.length) {
    log.warn('[Tracking] Flush anonymous batch partially dropped', { accepted, dropped, keepingEvents: true })
    return 'auth'
  }
  if (accepted === anonymous) return 'anon-partial'
  log.warn('[Tracking] Flush unidentifiable partial drop', { accepted, dropped, treatingAsDelivered: true })
  return 'delivered'
}

/** Without counts in the response, all events were accepted. */
export const readUploadCounts = (
  body: unknown,
  batch: readonly TrackingEvent[],
): Readonly<{ accepted: number; dropped: number }> => {
  const { accepted, dropped } = recordOf(typeof body === 'string' ? parseJson(body) : body)
  return {
    accepted: typeof accepted === 'number' ? accepted : batch.length,
    dropped: typeof dropped === 'number' ? dropped : 0,
  }
}
