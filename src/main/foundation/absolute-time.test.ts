/*
 * Checks that many spellings of one instant give the same UTC text, whatever the zone of the
 * machine, and that other text gives null.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { asAbsoluteIso } from './absolute-time.ts'

const EIGHT = '2027-01-02T08:00:00.000Z'

afterEach(() => vi.unstubAllEnvs())

test.each([
  ['2027-01-02 08:00:00', EIGHT],
  ['2027-01-02T08:00:00.123456', '2027-01-02T08:00:00.123Z'],
  ['2027-01-02', '2027-01-02T00:00:00.000Z'],
  [EIGHT, EIGHT],
  ['2027-01-02 10:00:00+02', EIGHT],
  ['2027-01-02T10:00+02:00', EIGHT],
  ['Sat, 2 Jan 2027 08:00:00 GMT', EIGHT],
  ['Sat, 2 Jan 2027 00:00:00 -0800 (PST)', EIGHT],
  ['tomorrow', null],
  ['', null],
  [null, null],
  [undefined, null],
])('the time %j is %j, wherever this machine is', (time, instant) => {
  vi.stubEnv('TZ', 'Asia/Tokyo')
  // Proves that the stubbed zone took effect. Otherwise a time wrongly read as local could still
  // pass on a machine set to UTC.
  expect(new Date().getTimezoneOffset()).toBe(-540)
  expect(asAbsoluteIso(time)).toBe(instant)
})

test('a date with half a million brackets is read quickly', () => {
  // No bracket is ever closed and the text ends in "!", so the search for a zone at the end must
  // fail without long backtracking.
  expect(asAbsoluteIso(`2027-01-02 08:00 ${'a('.repeat(500_000)}!`)).toBeNull()
})
