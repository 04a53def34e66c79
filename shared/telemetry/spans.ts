// Measures how long chosen operations take. The durations are summed up by name for a period, then
// forgotten.

import type { TelemetryValue } from './build-event.ts'

export type SpanRow = Readonly<{
  name: string
  count: number
  p50_ms: number
  p95_ms: number
  max_ms: number
  avg_ms: number
}>

type Durations = { count: number; totalMs: number; maxMs: number; samples: number[] }

const MAX_SAMPLES_PER_NAME = 200

export class SpanAggregator {
  readonly #random: () => number
  readonly #durationsByName = new Map<string, Durations>()

  constructor(random: () => number = Math.random) {
    this.#random = random
  }

  record(name: string, durationMs: number): void {
    const known = this.#durationsByName.get(name)
    const durations = known ?? { count: 0, totalMs: 0, maxMs: 0, samples: [] }
    if (!known) this.#durationsByName.set(name, durations)
    durations.count += 1
    durations.totalMs += durationMs
    durations.maxMs = Math.max(durations.maxMs, durationMs)
    this.#sample(durations, durationMs)
  }

  /** Gives every duration the same chance to be among the samples, however many there are. */
  #sample({ count, samples }: Durations, durationMs: number): void {
    const place = samples.length < MAX_SAMPLES_PER_NAME ? samples.length : Math.floor(this.#random() * count)
    if (place < MAX_SAMPLES_PER_NAME) samples[place] = durationMs
  }

  /** Returns the rows in the order in which their names first came, and starts an empty period. */
  drain(): readonly SpanRow[] {
    const rows = [...this.#durationsByName].map(([name, durations]) => rowOf(name, durations))
    this.#durationsByName.clear()
    return rows
  }
}

const rowOf = (name: string, { count, totalMs, maxMs, samples }: Durations): SpanRow => {
  const ascending = samples.toSorted((one, other) => one - other)
  const percentile = (share: number) =>
    Math.round(ascending[Math.min(ascending.length - 1, Math.floor(share * ascending.length))] ?? 0)
  return {
    name,
    count,
    p50_ms: percentile(0.5),
    p95_ms: percentile(0.95),
    max_ms: Math.round(maxMs),
    avg_ms: Math.round(totalMs / count),
  }
}

export type SpanDimensions = Readonly<Record<string, TelemetryValue | undefined>>

export type SpanSink = Readonly<{
  onSpan(name: string, durationMs: number, dimensions?: SpanDimensions): void
}>

export type SpanApi = Readonly<{
  aggregator: SpanAggregator
  record: SpanSink['onSpan']
  /** The first `end` records the time since the start; later ones do nothing. */
  start(name: string): Readonly<{ end(dimensions?: SpanDimensions): void }>
}>

export const createSpanApi = (sink: SpanSink): SpanApi => {
  const aggregator = new SpanAggregator()
  const record: SpanSink['onSpan'] = (name, durationMs, dimensions) => {
    aggregator.record(name, durationMs)
    sink.onSpan(name, durationMs, dimensions)
  }
  const start = (name: string) => {
    const startedAt = Date.now()
    let hasEnded = false
    return {
      end(dimensions?: SpanDimensions) {
        if (hasEnded) return
        hasEnded = true
        record(name, Date.now() - startedAt, dimensions)
      },
    }
  }
  return { aggregator, record, start }
}

export const SPAN_SUMMARY_EVENT = 'perf_span_summary'

const MAX_NAMES_IN_SUMMARY = 10

/** Returns the properties of the summary event. Names beyond the tenth are only counted. */
export const summarizeSpans = (
  process: 'main' | 'renderer',
  rows: readonly SpanRow[],
): Readonly<Record<string, TelemetryValue>> => {
  const figures = rows.slice(0, MAX_NAMES_IN_SUMMARY).flatMap(row => {
    const key = row.name.replace(/[^A-Za-z0-9]/g, '_')
    return [
      [`${key}_count`, row.count],
      [`${key}_p95_ms`, row.p95_ms],
      [`${key}_max_ms`, row.max_ms],
    ] as const
  })
  return { ctx: process, names: rows.length, ...Object.fromEntries(figures) }
}
