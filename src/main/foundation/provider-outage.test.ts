/*
 * Checks which errors count as an outage of the provider, and how long the pauses last. The random
 * source is passed in, so each delay is an exact number.
 */
import { expect, test } from 'vitest'
import { isProviderOutageError, providerRetryDelayMs, providerSyncBackoffMs } from './provider-outage.ts'

// Status 429 rules out an outage whatever the code says, and a number under `status` instead of
// `httpStatus` is not considered.
test.each([
  [{ httpStatus: 429, code: 'provider_outage' }, false],
  [{ httpStatus: 503, code: 'http_5xx', errorCode: 'provider_error' }, true],
  [{ httpStatus: 400, code: 'provider_error' }, false],
  [{ httpStatus: 400, code: 'upstream_unavailable' }, true],
  [{ status: 503, code: 'provider_error' }, false],
  [{ httpStatus: 503, code: 'http_5xx' }, false],
  [null, false],
])('outage of the provider: %o is %s', (error, isOutage) => {
  expect(isProviderOutageError(error)).toBe(isOutage)
})

const HOUR_MS = 3_600_000

// The fourth retry has a ceiling of 30_000 * 2 ** 3 = 240_000, and half of it is 120_000. For a
// streak of 5000 the power overflows to Infinity, which the maximum cuts to 900_000.
test.each<[string, number, number]>([
  ['first retry', providerRetryDelayMs(1, null, () => 0.9), 27_000],
  ['never too soon', providerRetryDelayMs(0, null, () => 0), 15_000],
  ['fourth retry', providerRetryDelayMs(4, null, () => 0.5), 120_000],
  ['as the server asks', providerRetryDelayMs(1, 60_000, () => 0.5), 60_000],
  ['but never for an hour', providerRetryDelayMs(1, HOUR_MS, () => 0.5), 900_000],
  ['after a long streak', providerRetryDelayMs(5000, null, () => 1), 900_000],
  ['syncing, second strike', providerSyncBackoffMs(2, null, () => 0.5), 45_000],
  ['syncing, as the server asks', providerSyncBackoffMs(3, 1000, () => 0.5), 1000],
  ['syncing, never for an hour', providerSyncBackoffMs(3, HOUR_MS, () => 0.5), 900_000],
])('pause for the provider: %s', (_, delayMs, expected) => {
  expect(delayMs).toBe(expected)
})
