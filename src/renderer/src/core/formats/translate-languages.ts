import { type Locale, resolveDisplayLocale, SUPPORTED_LOCALES } from '#shared/locales/registry.ts'

export type TranslateLanguage = Readonly<{ code: Locale; name: string }>

/** The English names that the translation service expects. The user reads `translateLanguageLabel`. */
const LANGUAGE_NAMES: Readonly<Record<Locale, string>> = {
  'ar-EG': 'Arabic',
  'de-DE': 'German',
  'en-US': 'English',
  'es-ES': 'Spanish',
  'fr-FR': 'French',
  'he-IL': 'Hebrew',
  'hi-IN': 'Hindi',
  'id-ID': 'Indonesian',
  'it-IT': 'Italian',
  'ja-JP': 'Japanese',
  'ko-KR': 'Korean',
  'ms-MY': 'Malay',
  'nl-NL': 'Dutch',
  'pl-PL': 'Polish',
  'pt-BR': 'Portuguese',
  'ru-RU': 'Russian',
  'th-TH': 'Thai',
  'zh-CN': 'Simplified Chinese',
  'zh-TW': 'Traditional Chinese',
}

const toLanguage = (code: Locale): TranslateLanguage => ({ code, name: LANGUAGE_NAMES[code] })

export const TRANSLATE_LANGUAGES: readonly TranslateLanguage[] = SUPPORTED_LOCALES.map(toLanguage)

/** Names a language in the language of the UI. */
export const translateLanguageLabel = ({ code, name }: TranslateLanguage, locale: string): string => {
  const { language, script } = new Intl.Locale(code).maximize()
  // Only Chinese is offered in two scripts.
  const tag = language === 'zh' ? `${language}-${script}` : language
  return new Intl.DisplayNames(locale, { type: 'language' }).of(tag) ?? name
}

/** Returns the given locale, else the first one of its language, else English. */
export const resolveDefaultTranslateLanguage = (locale: string): TranslateLanguage =>
  toLanguage(resolveDisplayLocale(locale).display)
