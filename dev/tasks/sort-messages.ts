// Sorts the keys of the locale files, so that two changes rarely conflict.

import { globSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Bundle } from './check-messages.ts'

/**
 * Sorts the keys of a file. Undefined if a key is there twice, because parsing would silently drop one of
 * them.
 */
export const sortLocaleFile = (source: string): string | undefined => {
  const sorted = `${JSON.stringify(sortKeys(JSON.parse(source)), null, 2)}\n`
  return countStrings(sorted) === countStrings(source) ? sorted : undefined
}

const sortKeys = (bundle: Bundle): Bundle =>
  Object.fromEntries(
    Object.entries(bundle)
      .toSorted(([one], [other]) => (one < other ? -1 : 1))
      .map(([name, value]) => [name, typeof value === 'string' ? value : sortKeys(value)]),
  )

const countStrings = (json: string): number => json.match(/"(?:[^"\\]|\\.)*"/g)?.length ?? 0

if (import.meta.main) {
  const root = join(import.meta.dirname, '../..')
  for (const path of globSync('src/locales/*/*.json', { cwd: root })) {
    const source = readFileSync(join(root, path), 'utf8')
    const sorted = sortLocaleFile(source)
    if (sorted === undefined) {
      console.error(`${path} was not changed, because it contains a key twice.`)
      process.exitCode = 1
    } else if (sorted !== source) writeFileSync(join(root, path), sorted)
  }
}
