/*
 * Checks that an accent is found by its id, with a fallback otherwise.
 */
import { expect, test } from 'vitest'
import { ACCENT_COLORS, accentColorsFor } from './accents.ts'

test('an unknown accent gives the first one', () => {
  expect(accentColorsFor('teal').brand).toBe('#004e4b')
  expect(accentColorsFor('plaid')).toBe(ACCENT_COLORS[0])
})
