/*
 * Pins down both spellings of a size, above all at the edges where rounding and the choice of unit
 * meet.
 */
import { expect, test } from 'vitest'
import { formatBytes, formatBytesCompact } from './byte-size.ts'

test.each([
  [0, '0 B', ''],
  [Number.NaN, '0 B', ''],
  [1023, '1023 B', '1023 B'],
  [1536, '1.5 KB', '1.5 KB'],
  [2050, '2.0 KB', '2 KB'],
  [1024 ** 2 - 1, '1024.0 KB', '1024 KB'],
  [15.4 * 1024 ** 2, '15.4 MB', '15 MB'],
  [1024 ** 4, '1024.00 GB', '1024 GB'],
])('%d bytes are %j, or %j', (bytes, normal, compact) => {
  expect([formatBytes(bytes), formatBytesCompact(bytes)]).toEqual([normal, compact])
})

test('the number follows the locale, without grouping', () => {
  expect(formatBytes(1023.5 * 1024, 'de-DE')).toMatch(/^1023,5\s/)
})
