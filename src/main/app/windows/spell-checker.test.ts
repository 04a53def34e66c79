/*
 * Checks the choice of dictionaries, first for a given locale and then for the saved and system
 * locales together.
 */
import { expect, test } from 'vitest'
import { resolveSpellCheckerLanguages, spellCheckerLanguages } from './spell-checker.ts'

// The full code wins over the bare language, and English is added only if it is available, so a
// list with just French leaves nothing.
test.each([
  ['pt-BR', undefined, ['pt-BR', 'en-US']],
  ['de-DE', undefined, ['de', 'en-US']],
  ['es-ES', ['es-ES', 'es', 'en-US'], ['es-ES', 'en-US']],
  ['en-US', undefined, ['en-US']],
  ['ja-JP', undefined, ['en-US']],
  [null, undefined, ['en-US']],
  ['th-TH', ['fr'], []],
])('%s is checked with its own dictionary and the English one', (locale, available, languages) => {
  expect(resolveSpellCheckerLanguages(locale, available)).toEqual(languages)
})

// Skipped on macOS, where the function returns undefined before it reads a locale.
test.skipIf(process.platform === 'darwin').each([
  [null, 'de-AT', ['de', 'en-US']],
  [null, 'pt-PT', ['pt-BR', 'en-US']],
  ['fr-FR', 'de-DE', ['fr', 'en-US']],
])(
  'with %s chosen on a system in %s, texts are checked in the language of the UI',
  (saved, system, languages) => {
    expect(spellCheckerLanguages(saved, system)).toEqual(languages)
  },
)
