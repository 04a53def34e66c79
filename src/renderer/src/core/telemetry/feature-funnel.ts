/*
 * Reports the steps of using a feature through one set of functions, so that each feature yields
 * comparable events. The caller names the feature first, and `ok` or `fail` settles the outcome.
 */
import type { GivenProperties } from '#shared/telemetry/build-event.ts'
import {
  buildFeatureResult,
  buildFeatureStep,
  type FeatureKey,
  type FeatureUse,
} from '#shared/telemetry/features.ts'
import { createTracker } from './use-tracking.ts'

/**
 * The feature is an argument of its own, and is spread last so that it wins.
 */
type Use = Omit<FeatureUse, 'feature'>
/**
 * `dims` end up as flat properties: `{ attachments: 2 }` is sent as `attachments: 2` beside `ok`.
 */
type Result = Use & Readonly<{ dims?: GivenProperties }>
type Failure = Result & Readonly<{ reason?: 'error' | 'cancelled' | 'timeout' | 'empty' }>

/** How far users come with a feature: they see it, start it, and it works or not. */
export const featureFunnel = {
  view: createTracker((feature: FeatureKey, use: Use) => buildFeatureStep({ ...use, feature }, 'view')),
  start: createTracker((feature: FeatureKey, use: Use) => buildFeatureStep({ ...use, feature }, 'start')),
  ok: createTracker((feature: FeatureKey, result: Result) =>
    buildFeatureResult({ ...result, feature, ok: true }),
  ),
  fail: createTracker((feature: FeatureKey, failure: Failure) =>
    buildFeatureResult({ ...failure, feature, ok: false }),
  ),
} as const
