/*
 * Checks the figures that `SpanAggregator` draws from durations, the sampling of long periods, the
 * single end of a span and the size of the summary. The figures are exact because the durations
 * are fixed and the random numbers can be replaced.
 */
import { expect, test } from 'vitest'
import { createSpanApi, SpanAggregator, summarizeSpans } from './spans.ts'

const upTo = (count: number) => Array.from({ length: count }, (_, index) => index + 1)

const rowOf = (durations: readonly number[], random?: () => number) => {
  const aggregator = new SpanAggregator(random)
  for (const duration of durations) aggregator.record('search.instant', duration)
  const [row] = aggregator.drain()
  // A second drain has to be empty, since the first one ends the period.
  expect(aggregator.drain()).toEqual([])
  return row && [row.count, row.p50_ms, row.p95_ms, row.max_ms, row.avg_ms].join(' ')
}

test('sums up the durations of a period in five figures', () => {
  expect(rowOf([7])).toBe('1 7 7 7 7')
  expect(rowOf([1.4, 2.6])).toBe('2 3 3 3 2')
  // The median is the sample at index 10 of 20, which is 11, and the average 10.5 is rounded up to
  // 11.
  expect(rowOf(upTo(20))).toBe('20 11 20 20 11')
  expect(rowOf(upTo(100))).toBe('100 51 96 100 51')
})

test('keeps a fair sample of many durations', () => {
  // The lowest random number replaces the first sample again and again; a high one keeps all samples.
  expect(rowOf(upTo(300), () => 0)).toBe('300 102 192 300 151')
  // From the 201st duration on, the place drawn is 200 or higher, so the samples stay 1 to 200.
  // Count, maximum and average still cover all 300.
  expect(rowOf(upTo(300), () => 0.999)).toBe('300 101 191 300 151')
})

test('a span ends once', () => {
  const seen: unknown[] = []
  const spans = createSpanApi({ onSpan: (name, _durationMs, dimensions) => void seen.push(name, dimensions) })
  const span = spans.start('mail.send')
  span.end({ attachments: 2 })
  span.end()
  expect(seen).toEqual(['mail.send', { attachments: 2 }])
  expect(spans.aggregator.drain()).toMatchObject([{ name: 'mail.send', count: 1 }])
})

test('the summary has the figures of the first ten names and counts the others', () => {
  const aggregator = new SpanAggregator()
  for (const number of upTo(12)) aggregator.record(`step.${number}`, number)
  const summary = summarizeSpans('renderer', aggregator.drain())
  expect(summary).toMatchObject({ ctx: 'renderer', names: 12, step_10_count: 1, step_10_p95_ms: 10 })
  expect(Object.keys(summary)).toHaveLength(2 + 3 * 10)
})
