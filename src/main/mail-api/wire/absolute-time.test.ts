/*
 * Checks that `asAbsoluteIso` gives the same UTC instant for differently written times, and null
 * for text that is no time.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { asAbsoluteIso } from './absolute-time.ts'

afterEach(() => vi.unstubAllEnvs())

test('a time without a zone is one of UTC, wherever this machine is', () => {
  vi.stubEnv('TZ', 'Asia/Tokyo')
  // Proves that the stubbed zone is in effect; otherwise the test could pass on a UTC machine by
  // luck.
  expect(new Date(0).getHours()).toBe(9)
  const eight = '2027-01-02T08:00:00.000Z'
  const texts = ['2027-01-02 08:00:00', '2027-01-02T08:00:00.000000', '2027-01-02T10:00+02:00', eight]
  expect(texts.map(asAbsoluteIso)).toEqual(texts.map(() => eight))
  expect(asAbsoluteIso('Sat, 02 Jan 2027 08:00:00 GMT')).toBe(eight)
  expect(asAbsoluteIso('2027-01-02')).toBe('2027-01-02T00:00:00.000Z')
  expect(['soon', '', null, undefined].map(asAbsoluteIso)).toEqual([null, null, null, null])
})
