/*
 * Compares, as plain text, the names read through `var()` with those that look defined.
 */
import { globSync, readFileSync } from 'node:fs'
import { expect, test } from 'vitest'

test('every custom property that a style uses is defined, because browsers drop declarations with undefined ones', () => {
  const files = globSync('src/renderer/**/*.{css,vue,ts}').filter(file => !file.endsWith('.test.ts'))
  const source = files.map(file => readFileSync(file, 'utf8')).join('\n')
  const known = new Set(source.match(/--[\w-]+(?=['"`]?\]?:|['"`],)/g))
  // Uses with a fallback, such as `var(--a, 0)`, do not match, since they work without a
  // definition.
  const read = new Set(source.match(/(?<=var\()--[\w-]+(?=\))/g))
  expect(read.size).toBeGreaterThan(100)
  expect([...read.difference(known)]).toEqual([])
})
