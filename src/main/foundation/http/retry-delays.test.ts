/*
 * Checks how a Retry-After header becomes a wait, with a frozen clock.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { parseRetryAfterMs } from './retry-delays.ts'

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllEnvs()
})

test.each([
  ['1.5', 1500],
  ['-3', 0],
  ['Fri, 06 Nov 2026 08:50:00 GMT', 60_000],
  ['Friday, 06-Nov-26 08:50:00 GMT', 60_000],
  ['Fri Nov  6 08:50:00 2026', 60_000],
  ['Thu, 05 Nov 2026 08:50:00 GMT', 0],
  ['in 5', null],
  ['soon', null],
  ['', null],
])('Retry-After "%s" means a wait of %s', (header, waitMs) => {
  // Tokyo is nine hours ahead of GMT, which exposes a zoneless date read as local time.
  vi.stubEnv('TZ', 'Asia/Tokyo')
  // Months count from 0, so this is 6 November, one minute before 08:50.
  vi.useFakeTimers({ now: Date.UTC(2026, 10, 6, 8, 49) })
  expect(parseRetryAfterMs(header)).toBe(waitMs)
})
