// The messages of the UI. English is built in; every other language is loaded when it is first needed, and English
// shows wherever it lacks a message.

import { createI18n } from 'vue-i18n'
import enUS from '#locales/en-US/common.json'
import { DEFAULT_LOCALE, type Locale } from '#shared/locales/registry.ts'
import { PLURAL_RULES } from './plural-rules.ts'

type Messages = typeof enUS

const builtIn: Record<string, Messages> = { [DEFAULT_LOCALE]: enUS }

export const i18n = createI18n({
  legacy: false,
  locale: DEFAULT_LOCALE,
  fallbackLocale: DEFAULT_LOCALE,
  // `npm run check` lists what a language lacks.
  fallbackWarn: false,
  pluralRules: PLURAL_RULES,
  messages: builtIn,
})

const loaders = import.meta.glob<Messages>(
  ['../../../../locales/*/common.json', '!../../../../locales/en-US/common.json'],
  { import: 'default' },
)
const loaded = new Set<Locale>([DEFAULT_LOCALE])

/** Answers whether the messages of a language are at hand. */
export const ensureMessages = async (locale: Locale): Promise<boolean> => {
  if (loaded.has(locale)) return true
  try {
    const messages = await loaders[`../../../../locales/${locale}/common.json`]?.()
    if (!messages) return false
    i18n.global.setLocaleMessage(locale, messages)
    loaded.add(locale)
    return true
  } catch {
    // The callers tell, each in its own way, that the language stays.
    return false
  }
}
