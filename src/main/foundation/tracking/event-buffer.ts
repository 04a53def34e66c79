import { AGGREGATED_EVENTS, EVICTABLE_FIRST } from '#shared/telemetry/event-sets.ts'

export type TrackingEvent = Readonly<{
  product: string
  event_name: string
  /** ISO 8601 in UTC. */
  event_time: string
  platform: string
  /** Always contains `event_id`. Events that stand for several also contain `count` and `last_event_time`. */
  properties: Record<string, unknown>
}>

export const MAX_BUFFER_SIZE = 1_000
const MAX_HEAD_ATTEMPTS = 5

/** Two error events with the same key are the same error, repeated. */
const aggregationKey = ({ event_name, properties }: TrackingEvent): string =>
  [event_name, properties.url_path, properties.status, properties.method, properties.error]
    .map(part => part ?? '')
    .join('|')

/**
 * The events that wait for the server, the oldest first. While a batch is being sent, others may be added, merged or
 * dropped; so events are compared by identity, never by their position.
 */
export class EventBuffer {
  #events: TrackingEvent[] = []
  /** The events that count repetitions of the same error. None of them is being sent. */
  readonly #aggregates = new Map<string, TrackingEvent>()
  /** How many uploads with an event have failed since it was last moved to the end. */
  readonly #failedUploads = new WeakMap<TrackingEvent, number>()

  get size(): number {
    return this.#events.length
  }

  get events(): readonly TrackingEvent[] {
    return this.#events
  }

  /** Returns false when the event was merged into a waiting one. */
  add(event: TrackingEvent): boolean {
    if (AGGREGATED_EVENTS.has(event.event_name)) {
      const waiting = this.#aggregates.get(aggregationKey(event))
      if (waiting) {
        const count = waiting.properties.count
        waiting.properties.count = (typeof count === 'number' ? count : 1) + 1
        waiting.properties.last_event_time = event.event_time
        return false
      }
      event.properties.count = 1
      this.#aggregates.set(aggregationKey(event), event)
    }
    this.#events.push(event)
    return true
  }

  /** Puts events of an earlier run before those of this one. */
  recover(events: readonly TrackingEvent[]): void {
    this.#events = [...events, ...this.#events]
    this.keep(events)
  }

  /**
   * Returns the first events, or the first that `accepts` allows. They stay in the buffer but count no more
   * repetitions.
   */
  takeForUpload(
    count: number,
    accepts: (event: TrackingEvent) => boolean = () => true,
  ): readonly TrackingEvent[] {
    const batch = this.#events.filter(accepts).slice(0, count)
    this.#withdraw(batch)
    return batch
  }

  /**
   * Lets the events count repetitions again after a failed upload. An event that was dropped meanwhile does not,
   * because its count would never be sent.
   */
  keep(events: readonly TrackingEvent[]): void {
    const present = new Set(this.#events)
    for (const event of events) {
      const isCounting = AGGREGATED_EVENTS.has(event.event_name) && present.has(event)
      const key = aggregationKey(event)
      if (isCounting && !this.#aggregates.has(key)) this.#aggregates.set(key, event)
    }
  }

  remove(events: readonly TrackingEvent[]): void {
    const settled = new Set(events)
    this.#withdraw(events)
    this.#events = this.#events.filter(event => !settled.has(event))
  }

  /** Moves a batch that fails again and again to the end, so that it does not block the others for ever. */
  rotateIfStuck(batch: readonly TrackingEvent[]): boolean {
    const attempts = batch.map(event => (this.#failedUploads.get(event) ?? 0) + 1)
    for (const [index, event] of batch.entries()) this.#failedUploads.set(event, attempts[index] ?? 0)
    if (Math.max(...attempts) < MAX_HEAD_ATTEMPTS || this.#events.length <= batch.length) return false
    const stuck = new Set(batch)
    for (const event of batch) this.#failedUploads.set(event, 0)
    this.#events = [
      ...this.#events.filter(event => !stuck.has(event)),
      ...this.#events.filter(event => stuck.has(event)),
    ]
    return true
  }

  /** Drops repeated errors first, and then the oldest events. Returns how many were dropped. */
  shedOverflow(): number {
    const overflow = this.#events.length - MAX_BUFFER_SIZE
    if (overflow <= 0) return 0
    const rank = (event: TrackingEvent) => (EVICTABLE_FIRST.has(event.event_name) ? 0 : 1)
    const ranked = this.#events.toSorted(
      (a, b) =>
        rank(a) - rank(b) || Number(a.event_time > b.event_time) - Number(a.event_time < b.event_time),
    )
    this.remove(ranked.slice(0, overflow))
    return overflow
  }

  #withdraw(events: readonly TrackingEvent[]): void {
    for (const event of events) {
      const key = aggregationKey(event)
      if (this.#aggregates.get(key) === event) this.#aggregates.delete(key)
    }
  }
}
