import { AGGREGATED_EVENTS, EVICTABLE_FIRST } from '#shared/telemetry/event-sets.ts'

export type TrackingEvent = Readonly<{
  product: string
  event_name: string
  /** ISO 8601 in UTC. */
  event_time: string
  platform: string
  /** Always with `event_id`. Events that stand for many also carry `count` and `last_event_time`. */
  properties: Record<string, unknown>
}>

export const MAX_BUFFER_SIZE = 1_000
const MAX_HEAD_ATTEMPTS = 5

/** What makes two error events the same one, happening again. */
const aggregationKey = ({ event_name, properties }: TrackingEvent): string =>
  [event_name, properties.url_path, properties.status, properties.method, properties.error]
    .map(part => part ?? '')
    .join('|')

/**
 * Events that have not been settled yet, the oldest first. While a batch is on its way, others may be added, folded
 * or shed; so events are told apart by identity, never by their place.
 */
export class EventBuffer {
  #events: TrackingEvent[] = []
  /** Events that take further occurrences of the same error. None of them is on its way to the server. */
  readonly #aggregates = new Map<string, TrackingEvent>()
  /** Failed uploads that an event was part of, since it was last moved back. */
  readonly #failedUploads = new WeakMap<TrackingEvent, number>()

  get size(): number {
    return this.#events.length
  }

  get events(): readonly TrackingEvent[] {
    return this.#events
  }

  /** False when the event was folded into one that waits already. */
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

  /** Events of an earlier run go before those of this one. */
  recover(events: readonly TrackingEvent[]): void {
    this.#events = [...events, ...this.#events]
    this.keep(events)
  }

  /** The first events, or the first that `accepts` lets pass. They stay in the buffer but take no more occurrences. */
  takeForUpload(
    count: number,
    accepts: (event: TrackingEvent) => boolean = () => true,
  ): readonly TrackingEvent[] {
    const batch = this.#events.filter(accepts).slice(0, count)
    this.#withdraw(batch)
    return batch
  }

  /**
   * After an upload that has not settled them. The first event of a key keeps counting, unless it was shed meanwhile:
   * what it then counts would never be told.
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

  /** A head batch that fails again and again moves behind the others, so that it cannot hold them up for ever. */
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

  /** Repeated errors go first, then the oldest. Answers how many were given up. */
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
