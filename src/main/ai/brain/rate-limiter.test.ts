/*
 * Drives the limiter with a clock set by hand, so both sides of the limit are checked exactly:
 * closed after 999 of 1000 ms, open after 1000.
 */
import { expect, test } from 'vitest'
import { RateLimiter2 } from './rate-limiter.ts'

test('only recorded events close the window, which opens again at its end', () => {
  let now = 0
  const limiter = new RateLimiter2(1000, () => now)
  expect([limiter.allow(), limiter.allow()]).toEqual([true, true])
  limiter.record()
  now = 999
  expect(limiter.allow()).toBe(false)
  now = 1000
  expect(limiter.allow()).toBe(true)
  limiter.record()
  limiter.reset()
  expect(limiter.allow()).toBe(true)
})
