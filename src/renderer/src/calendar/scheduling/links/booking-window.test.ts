/*
 * Checks when a booking window counts as over and how stored dates are read. The zone test
 * evaluates the rules through `runInZone`, while the other tests call them directly with a fixed
 * noon as the present.
 */
import { expect, test } from 'vitest'
import { runInZone } from '#tests/support/run-in-zone.ts'
import { parseWindowDate, schedulingWindowHasEnded } from './booking-window.ts'

const RULES = new URL('./booking-window.ts', import.meta.url)
const NOW = new Date(2027, 2, 15, 12)

const range = (schedulingWindowStart: string, schedulingWindowEnd: string | null) => ({
  schedulingWindowType: 'date_range',
  schedulingWindowStart,
  schedulingWindowEnd,
})

// The noons carry no offset, so each zone reads them as its own local time. On 14 March the last
// day is 0 days away, and on 15 March it is -1, which ends the window.
test("the booking window ends with its last day in the user's own zone", () => {
  const isOver = (noon: string) =>
    `rules.schedulingWindowHasEnded({ schedulingWindowType: 'date_range', schedulingWindowStart: '2027-03-01',
      schedulingWindowEnd: '2027-03-14' }, new Date('${noon}'))`
  // In Los Angeles, the clocks change on the last day.
  const verdicts = `[${isOver('2027-03-14T12:00')}, ${isOver('2027-03-15T12:00')}]`
  for (const zone of ['America/Los_Angeles', 'Pacific/Auckland'])
    expect(runInZone(zone, RULES, verdicts), zone).toEqual([false, true])
})

// From 15 March, 14 May is 60 days away and 15 May is 61, one more than the default end.
test.each([
  ['without an end', { schedulingWindowType: 'unlimited', schedulingWindowEnd: '2020-01-01' }, false],
  ['30 days from now', { schedulingWindowDays: 30 }, false],
  ['no day from now', { schedulingWindowDays: 0 }, true],
  ['an emptied number of days', { schedulingWindowDays: null }, true],
  ['an unknown number of days', { schedulingWindowDays: undefined }, false],
  ['a first day after the last', range('2027-04-02', '2027-04-01'), true],
  ['a first day alone, within the usual 60 days', range('2027-05-14', null), false],
  ['a first day alone, after them', range('2027-05-15', null), true],
  ['days that do not exist', range('2027-02-30', '2027-02-31'), false],
])('%s', (_words, window, hasEnded) => {
  // Rows without a type are tested as rolling windows.
  const stored = {
    schedulingWindowType: 'rolling_days',
    schedulingWindowStart: null,
    schedulingWindowEnd: null,
    ...window,
  }
  expect(schedulingWindowHasEnded(stored, NOW)).toBe(hasEnded)
})

test('a stored date is a day, with or without a time after it', () => {
  // The second text keeps its written day in whatever zone the test runs.
  const texts = ['2027-03-01', '2027-03-01T23:30:00Z', 'March 1, 2027 9:00', '2027-02-30', 'soon', '', null]
  const none = [undefined, undefined, undefined, undefined]
  expect(texts.map(parseWindowDate)).toEqual(['2027-03-01', '2027-03-01', '2027-03-01', ...none])
})
