/*
 * Checks that colour texts become whole channels and an alpha from 0 to 1, and that other texts
 * give null.
 */
import { expect, test } from 'vitest'
import { parseColorWithAlpha } from './css-colors.ts'

// Values out of range are clamped: `rgb(300, -4, 1.6, 7)` gives 255, 0, 2 and alpha 1. A hue of
// -120 wraps to 240, which is blue.
test.for([
  ['#abc', [170, 187, 204, 1]],
  ['#0008', [0, 0, 0, 136 / 255]],
  ['#10203080', [16, 32, 48, 128 / 255]],
  [' RebeccaPurple ', [102, 51, 153, 1]],
  ['transparent', [0, 0, 0, 0]],
  ['rgb(100%, 0%, 0%)', [255, 0, 0, 1]],
  ['rgba(0 0 0 / 50%)', [0, 0, 0, 0.5]],
  ['rgb(300, -4, 1.6, 7)', [255, 0, 2, 1]],
  ['hsl(-120deg 100% 50%)', [0, 0, 255, 1]],
  ['hsla(30, 50%, 40%, .25)', [153, 102, 51, 0.25]],
] as const)('%s', ([text, [r, g, b, a]]) => {
  expect(parseColorWithAlpha(text)).toEqual({ r, g, b, a })
})

test('everything else is no colour', () => {
  // Long near misses, which would make a pattern with heavy backtracking very slow.
  const long = ['w'.repeat(10_000), `rgb(${'1'.repeat(10_000)}`, `hsl(1${' '.repeat(10_000)}x`]
  const texts = [
    null,
    '',
    '#12345',
    'rgb(,,)',
    'rgb(1.2.3, 0, 0)',
    'rgb(var(--a), 0, 0)',
    'constructor',
    ...long,
  ]
  expect(texts.filter(text => parseColorWithAlpha(text) !== null)).toEqual([])
})
