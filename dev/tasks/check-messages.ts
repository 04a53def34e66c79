// Checks the messages of all languages against English. Wrong ones fail the check. Missing ones are only
// counted, because English is shown in their place. `node dev/tasks/check-messages.ts de-DE` lists what one
// language lacks.

import { globSync, readFileSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { findOtherWords, type Glossary, parseGlossary } from './glossary.ts'

type Messages = ReadonlyMap<string, string>
export type Bundle = Readonly<{ [name: string]: string | Bundle }>

const ENGLISH = 'en-US'
const READ_BY_MAIN_PROCESS = /^(main\.|tray\.|notif\.|vivazaviz\.(greeting|description)$)/
const root = join(import.meta.dirname, '../..')

/** Returns a sentence for each fault, and the missing keys of each language. */
export const compareMessages = (
  bundles: Readonly<Record<string, Bundle>>,
  usedKeys: ReadonlyMap<string, string> = new Map(),
  { terms, leftOut }: Glossary = parseGlossary(''),
) => {
  const faults: string[] = []
  const missing = new Map<string, readonly string[]>()
  const english = flattenMessages(bundles[ENGLISH] ?? {})

  for (const [key, path] of usedKeys)
    if (!english.has(key)) faults.push(`${path} shows ${key}, which is missing in ${ENGLISH}`)

  for (const [locale, bundle] of Object.entries(bundles)) {
    const messages = flattenMessages(bundle)
    const mostForms = locale === 'ar-EG' ? 4 : 3
    for (const name of unsortedIn(bundle)) faults.push(`${locale}: the keys of ${name} are not sorted`)
    for (const [key, message] of messages) {
      const original = english.get(key)
      if (original === undefined) faults.push(`${locale}: ${key} does not exist in ${ENGLISH}`)
      else if (placeholdersOf(message) !== placeholdersOf(original))
        faults.push(`${locale}: ${key} has other placeholders than ${ENGLISH}: ${message}`)
      if (message.split('|').length > mostForms)
        faults.push(`${locale}: ${key} has more than ${mostForms} plural forms: ${message}`)
      if (original !== undefined && !leftOut.has(key))
        for (const { name, lookedFor } of findOtherWords(terms.get(locale) ?? [], original, message))
          faults.push(`${locale}: ${key} should say ${lookedFor.join(' or ')} for "${name}": ${message}`)
      if (READ_BY_MAIN_PROCESS.test(key) && /\||\{'/.test(message))
        faults.push(
          `${locale}: ${key} is read by the main process, which supports no plural forms and no escapes`,
        )
    }
    missing.set(
      locale,
      [...english.keys()].filter(key => !messages.has(key)),
    )
  }
  return { faults, missing }
}

const flattenMessages = (bundle: Bundle, prefix = ''): Messages =>
  new Map(
    Object.entries(bundle).flatMap(([name, value]) =>
      typeof value === 'string'
        ? [[prefix + name, value] as const]
        : [...flattenMessages(value, `${prefix}${name}.`)],
    ),
  )

const unsortedIn = (bundle: Bundle, path = 'the bundle'): readonly string[] => {
  const names = Object.keys(bundle)
  // The expected order comes from an object, because objects always list numeric keys such as 404 first.
  const sorted = Object.keys(Object.fromEntries(names.toSorted().map(name => [name, name])))
  const here = names.join() === sorted.join() ? [] : [path]
  const below = Object.entries(bundle).flatMap(([name, value]) =>
    typeof value === 'string' ? [] : unsortedIn(value, name),
  )
  return [...here, ...below]
}

/**
 * Lists the placeholders of a message. Those of all plural forms count together, because the singular often
 * leaves out the number.
 */
const placeholdersOf = (message: string): string => [...new Set(message.match(/\{\w+\}/g))].toSorted().join()

/** Matches where a component or table names the key of a message. Keys of log lines are left out. */
const GIVEN_KEYS = /\bt\([^(),}]*|\b(?!log)\w+Key:[^(),}]*|\skeypath="[^"]*"/g

/** Finds all keys that the sources name, each with the first file that does. */
const keysInSources = (): ReadonlyMap<string, string> => {
  const keys = new Map<string, string>()
  const paths = globSync('{src,shared}/**/*.{ts,vue}', { cwd: root }).filter(
    path => !path.endsWith('.test.ts'),
  )
  for (const path of paths.toSorted()) {
    const source = readFileSync(join(root, path), 'utf8')
    for (const [given] of source.matchAll(GIVEN_KEYS))
      for (const [, key = ''] of given.matchAll(/['"](\w+(?:\.\w+)+)['"]/g))
        if (!keys.has(key)) keys.set(key, path)
  }
  return keys
}

const readBundles = (): Record<string, Bundle> =>
  Object.fromEntries(
    globSync('src/locales/*/common.json', { cwd: root })
      .toSorted()
      .map(path => [basename(dirname(path)), JSON.parse(readFileSync(join(root, path), 'utf8'))]),
  )

if (import.meta.main) {
  const { faults, missing } = compareMessages(
    readBundles(),
    keysInSources(),
    parseGlossary(readFileSync(join(root, 'docs/translating.md'), 'utf8')),
  )
  for (const fault of faults) console.log(fault)
  const [asked] = process.argv.slice(2)
  if (asked) console.log((missing.get(asked) ?? []).join('\n'))
  else {
    const counts = [...missing]
      .filter(([, keys]) => keys.length > 0)
      .map(([locale, keys]) => `${locale} ${keys.length}`)
    if (counts.length > 0) console.log(`Messages still to be translated: ${counts.join(', ')}`)
  }
  process.exitCode = faults.length > 0 ? 1 : 0
}
