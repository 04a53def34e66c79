import { onTestFinished } from 'vitest'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { ensureMessages } from '#renderer/core/i18n/messages.ts'
import { DEFAULT_LOCALE, type Locale, localeDir } from '#shared/locales/registry.ts'

const show = (locale: Locale): void => {
  i18n.global.locale.value = locale
  document.documentElement.lang = locale
  document.documentElement.dir = localeDir(locale)
}

/** Switches texts and reading direction to another language until the test ends. */
export const speak = async (locale: Locale): Promise<void> => {
  await ensureMessages(locale)
  show(locale)
  onTestFinished(() => show(DEFAULT_LOCALE))
}
