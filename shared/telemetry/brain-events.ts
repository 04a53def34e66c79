// The usage events of what the assistant has learned, one builder each. Counts go out as buckets.

import { eventsOf, type TelemetryEvent } from './build-event.ts'
import { bucketCount } from './values.ts'

const brainEvent = eventsOf('brain')

export type BrainResults = Readonly<{
  /** Number of sections in the persona. */
  categoryCount: number
  itemCount: number
  surface: string
}>

const resultsOf = ({ categoryCount, itemCount, surface }: BrainResults) => ({
  category_count: bucketCount(categoryCount),
  item_count: bucketCount(itemCount),
  surface,
})

export const buildBrainResultsShown = (results: BrainResults): TelemetryEvent =>
  brainEvent('emailbrain_results_shown', resultsOf(results))

export const buildBrainResultsViewed = (results: BrainResults): TelemetryEvent =>
  brainEvent('emailbrain_results_viewed', resultsOf(results))
