/*
 * Runs both functions on values at which the result changes kind: a date, a time, both, or the
 * bare number.
 */
import { expect, it } from 'vitest'
import { formatSerialDate, isDateFormat } from './serial-dates.ts'

it.each([
  [61, false, '1900-03-01'],
  [45292.75, false, '2024-01-01 18:00'],
  [1 + 1 / 86_400, false, '1899-12-31 00:00:01'],
  [-1, false, '1899-12-29'],
  [0, false, '00:00'],
  [0.25 + 30 / 86_400, false, '06:00:30'],
  [43830, true, '2024-01-01'],
  [1e12, false, '1000000000000'],
])('day %s (from 1904: %s) is %s', (serial, is1904, text) => {
  expect(formatSerialDate(serial, is1904)).toBe(text)
})

// A custom code overrules the id, so 14 with '0.00' is no date. Quoted and bracketed text is
// dropped before letters count.
it.each([
  [14, undefined, true],
  [2, undefined, false],
  [14, '0.00', false],
  [170, '[Red]0.00', false],
  [170, '0 "days"', false],
  [170, '0.0E+00', false],
  [170, 'General', false],
  [170, '[h]:mm', true],
  [170, 'mm:ss', true],
])('format %s %s shows a date: %s', (id, code, isDate) => {
  expect(isDateFormat(id, code)).toBe(isDate)
})
