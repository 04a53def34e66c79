/*
 * Checks both limits: null and 200 rise to 600, 10000 drops to 3000.
 */
import { expect, test } from 'vitest'
import { reviewRetryDelayMs } from './constants.ts'

test('the wait before a second review follows the server within limits', () => {
  expect([null, 200, 1500, 10_000].map(reviewRetryDelayMs)).toEqual([600, 600, 1500, 3000])
})
