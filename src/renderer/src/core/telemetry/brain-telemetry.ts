import { buildBrainResultsShown, buildBrainResultsViewed } from '#shared/telemetry/brain-events.ts'
import { sending } from './use-tracking.ts'

/** What the screens of the assistant's memory report, an operation an event. */
export const brainTelemetry = {
  resultsShown: sending(buildBrainResultsShown),
  resultsViewed: sending(buildBrainResultsViewed),
} as const
