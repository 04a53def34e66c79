import { getLogger } from '#main/foundation/logger.ts'
import { resolveStartLocale } from '#main/foundation/translations.ts'

/** Used beside the user's own: people everywhere write some English. */
const ALWAYS_INCLUDED = 'en-US'

/** Of the languages that the UI speaks. The others have no dictionary, or need none. */
const DICTIONARIES = ['de', 'en-US', 'es', 'fr', 'he', 'hi', 'id', 'it', 'ko', 'nl', 'pl', 'pt-BR', 'ru']

/** The dictionary of the locale first. The browser takes them when it starts, so a change counts from the next start. */
export const resolveSpellCheckerLanguages = (
  locale: string | null,
  available: readonly string[] = DICTIONARIES,
): readonly string[] => {
  const candidates = locale ? [locale, locale.split('-', 1).join('')] : []
  const own = candidates.find(code => available.includes(code))
  const languages = new Set(
    [own, ALWAYS_INCLUDED].filter(code => code !== undefined && available.includes(code)),
  )
  return [...languages] as string[]
}

/**
 * For the language in which the UI starts, chosen or not. Undefined: the browser keeps those of its last start. macOS has
 * a spell checker of its own.
 */
export const spellCheckerLanguages = (
  savedLocale: string | null,
  systemLocale?: string,
): readonly string[] | undefined => {
  if (process.platform === 'darwin') return undefined
  const log = getLogger('main')
  const locale = resolveStartLocale(savedLocale, systemLocale)
  const languages = resolveSpellCheckerLanguages(locale)
  if (languages.length === 0) {
    log.info(
      `[SpellChecker] spellchecker: no dictionary available for locale=${locale}, leaving current list`,
    )
    return undefined
  }
  log.info(`[SpellChecker] spellchecker: locale=${locale} languages=${languages.join(',')}`)
  return languages
}
