import * as brainEvents from '#shared/telemetry/brain-events.ts'
import { createFacade } from '#shared/telemetry/create-facade.ts'
import { createTracker } from './use-tracking.ts'

/** What the screens of the assistant's memory report: `resultsShown` sends what `buildBrainResultsShown` builds. */
export const brainTelemetry = createFacade('Brain', brainEvents, createTracker)
