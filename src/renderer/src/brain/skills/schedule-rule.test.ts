/*
 * Checks that cron text is read into the times of the form and written back, and that rules the
 * form cannot show are turned down.
 */
import { expect, test } from 'vitest'
import { buildScheduleConfig, parseScheduleConfig } from './schedule-rule.ts'

// Extra spaces and leading zeros disappear on writing. A daily rule names no day, so it reads as
// weekday 1 from `FIRST_TIMES`.
test.each([
  ['0 9 * * *', { frequency: 'daily', time: '09:00', weekday: 1 }, '0 9 * * *'],
  [' 00  07 * * 6\n', { frequency: 'weekly', time: '07:00', weekday: 6 }, '0 7 * * 6'],
  ['30 14 * * 0', { frequency: 'weekly', time: '14:30', weekday: 0 }, '30 14 * * 0'],
  ['59 23 * * 3', { frequency: 'weekly', time: '23:59', weekday: 3 }, '59 23 * * 3'],
])('reads "%s" and writes it in the standard form', (value, times, written) => {
  const read = parseScheduleConfig({ value })
  expect(read).toEqual(times)
  expect(read && buildScheduleConfig(read)).toEqual({ type: 'cron', value: written })
})

// Sunday is written as 0, so 7 finds nothing.
test.each([
  '0 9 * * 1-5',
  '0 9 * * 7',
  '0 24 * * *',
  '60 9 * * *',
  '0 9 1 * *',
  '0 9 * *',
  '*/5 9 * * *',
  '',
  undefined,
])('finds no times in the rule "%s"', value => {
  expect(parseScheduleConfig({ value })).toBeNull()
})

test('an empty time means nine in the morning', () => {
  expect(buildScheduleConfig({ frequency: 'daily', time: '', weekday: 3 }).value).toBe('0 9 * * *')
})
