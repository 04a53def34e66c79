/*
 * Pins the sample text for each date choice; only `auto` takes its language from the `de-AT`
 * argument.
 */
import { expect, test } from 'vitest'
import { _dateSampleFor } from './date-samples.ts'

test('all date formats show the same sample day, the regional one in the language of the UI', () => {
  const samples = (['auto', 'DMY', 'MDY', 'YMD'] as const).map(choice => _dateSampleFor(choice, 'de-AT'))
  expect(samples).toEqual(['24. Dez. 2026', '24 Dec 2026', 'Dec 24, 2026', '2026年12月24日'])
})
