import { getLogger } from '#main/foundation/logger.ts'
import { resolveStartLocale } from '#main/foundation/translations.ts'

/** Always checked in addition to the user's language, because people everywhere write some English. */
const ALWAYS_INCLUDED = 'en-US'

/** The languages of the UI that have a dictionary. The others have none, or do not need one. */
const DICTIONARIES = ['de', 'en-US', 'es', 'fr', 'he', 'hi', 'id', 'it', 'ko', 'nl', 'pl', 'pt-BR', 'ru']

/**
 * Returns the dictionary of the locale first. The browser reads the languages when it starts, so a change applies from
 * the next start.
 */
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
 * Returns the languages to check, for the language in which the UI starts. Undefined keeps those of the browser's last
 * start. macOS has its own spell checker.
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
