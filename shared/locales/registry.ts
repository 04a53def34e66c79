// The languages of the UI. For an unsupported region, the first one with the same language serves.

export const LOCALE_REGISTRY = [
  { code: 'en-US', endonym: 'English', dir: 'ltr' },
  { code: 'zh-CN', endonym: '简体中文', dir: 'ltr' },
  { code: 'zh-TW', endonym: '繁體中文', dir: 'ltr' },
  { code: 'ja-JP', endonym: '日本語', dir: 'ltr' },
  { code: 'ko-KR', endonym: '한국어', dir: 'ltr' },
  { code: 'de-DE', endonym: 'Deutsch', dir: 'ltr' },
  { code: 'es-ES', endonym: 'Español', dir: 'ltr' },
  { code: 'fr-FR', endonym: 'Français', dir: 'ltr' },
  { code: 'it-IT', endonym: 'Italiano', dir: 'ltr' },
  { code: 'pt-BR', endonym: 'Português (Brasil)', dir: 'ltr' },
  { code: 'ru-RU', endonym: 'Русский', dir: 'ltr' },
  { code: 'ar-EG', endonym: 'العربية', dir: 'rtl' },
  { code: 'th-TH', endonym: 'ไทย', dir: 'ltr' },
  { code: 'hi-IN', endonym: 'हिंदी', dir: 'ltr' },
  { code: 'id-ID', endonym: 'Bahasa Indonesia', dir: 'ltr' },
  { code: 'ms-MY', endonym: 'Bahasa Melayu', dir: 'ltr' },
  { code: 'nl-NL', endonym: 'Nederlands', dir: 'ltr' },
  { code: 'he-IL', endonym: 'עברית', dir: 'rtl' },
  { code: 'pl-PL', endonym: 'Polski', dir: 'ltr' },
] as const

export type Locale = (typeof LOCALE_REGISTRY)[number]['code']

export const SUPPORTED_LOCALES: readonly Locale[] = LOCALE_REGISTRY.map(({ code }) => code)

export const DEFAULT_LOCALE: Locale = 'en-US'

/** Returns null for anything but the exact code of a supported locale, or plain "en". */
export const normalizeLocale = (raw: string | null | undefined): Locale | null =>
  raw === 'en' ? DEFAULT_LOCALE : (SUPPORTED_LOCALES.find(code => code === raw) ?? null)

export const localeDir = (locale: string): 'ltr' | 'rtl' =>
  LOCALE_REGISTRY.find(({ code }) => code === locale)?.dir ?? 'ltr'

const languageOf = (tag: string): string => tag.split('-', 1).join('').toLowerCase()

/** Chooses the locale of the UI when a stored setting or the system's says `raw`. */
export const resolveDisplayLocale = (
  raw: string | null | undefined,
): Readonly<{ display: Locale; exact: boolean; sameLanguage: boolean }> => {
  const exact = normalizeLocale(raw)
  if (exact) return { display: exact, exact: true, sameLanguage: true }
  const language = languageOf(raw ?? '')
  const relative = SUPPORTED_LOCALES.find(code => languageOf(code) === language)
  return { display: relative ?? DEFAULT_LOCALE, exact: false, sameLanguage: relative !== undefined }
}
