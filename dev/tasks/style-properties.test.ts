import { globSync, readFileSync } from 'node:fs'
import { expect, test } from 'vitest'

test('every property that a style reads is set somewhere: without it the browser drops the whole declaration', () => {
  const files = globSync('src/renderer/**/*.{css,vue,ts}').filter(file => !file.endsWith('.test.ts'))
  const source = files.map(file => readFileSync(file, 'utf8')).join('\n')
  const known = new Set(source.match(/--[\w-]+(?=['"`]?\]?:|['"`],)/g))
  const read = new Set(source.match(/(?<=var\()--[\w-]+(?=\))/g))
  expect(read.size).toBeGreaterThan(100)
  expect([...read.difference(known)]).toEqual([])
})
