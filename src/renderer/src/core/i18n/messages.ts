// The messages of the UI. English is built in; every other language is loaded when it is first needed, and English
// shows wherever it lacks a message.

import { createI18n } from 'vue-i18n'
import enUS from '#locales/en-US/common.json'
import { DEFAULT_LOCALE, type Locale } from '#shared/locales/registry.ts'
import { isRecord } from '#shared/outside-values.ts'
import { loadPart } from '../load-part.ts'
import { getNumberFormat } from './intl-formats.ts'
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

type Translate = (key: string, ...args: readonly unknown[]) => string
const translate = i18n.global.t as Translate

/**
 * Plain messages by language and key. Undefined stands for one that the library has to format, or to find in English.
 */
const plainTexts = new Map<string, string | undefined>()

/**
 * Reads a message that is nothing but text. These are half of what the first screen translates, and the library is
 * slow.
 */
const readPlainText = (key: string): string | undefined => {
  const locale = i18n.global.locale.value
  const place = `${locale} ${key}`
  if (!plainTexts.has(place)) {
    const readPart = (part: unknown, name: string) => (isRecord(part) ? part[name] : undefined)
    const message = key.split('.').reduce<unknown>(readPart, i18n.global.getLocaleMessage(locale))
    plainTexts.set(place, typeof message === 'string' && !/[{}@|]/.test(message) ? message : undefined)
  }
  return plainTexts.get(place)
}

const isNumber = (value: unknown): value is number => typeof value === 'number'

/** Writes numbers in the digits of the language. Without a number of its own, {count} or {n} chooses the plural form. */
const translateWithDigits: Translate = (key, ...args) => {
  const plainText = args.length === 0 ? readPlainText(key) : undefined
  if (plainText !== undefined) return plainText
  const [values, ...others] = isNumber(args[0]) ? [{}, ...args] : args
  if (!isRecord(values)) return translate(key, ...args)
  const format = getNumberFormat(i18n.global.locale.value)
  const plural = [others[0], values.count, values.n].find(isNumber)
  const named = { ...(plural !== undefined && { n: plural, count: plural }), ...values }
  const written = Object.entries(named).map(([name, value]) => [
    name,
    isNumber(value) ? format.format(value) : value,
  ])
  return translate(key, Object.fromEntries(written), ...(plural === undefined ? others : [plural]))
}
i18n.global.t = translateWithDigits as typeof i18n.global.t

const loaders = import.meta.glob<Messages>(
  ['../../../../locales/*/common.json', '!../../../../locales/en-US/common.json'],
  { import: 'default' },
)
const loaded = new Set<Locale>([DEFAULT_LOCALE])

/** Loads the messages of a language and returns whether they are available. */
export const ensureMessages = async (locale: Locale): Promise<boolean> => {
  if (loaded.has(locale)) return true
  try {
    const load = loaders[`../../../../locales/${locale}/common.json`]
    if (!load) return false
    const messages = await loadPart(load)
    i18n.global.setLocaleMessage(locale, messages)
    loaded.add(locale)
    return true
  } catch {
    // The callers tell the user, each in its own way, that the language stays.
    return false
  }
}
