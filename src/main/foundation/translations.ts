// Translates the messages that the main process shows itself: menus, dialogs and notices. They come from the message
// files of the UI. English is used where a translation is missing.

import { readFileSync } from 'node:fs'
import { appFacts } from '#platform/process/app-facts.ts'
import {
  DEFAULT_LOCALE,
  type Locale,
  normalizeLocale,
  resolveDisplayLocale,
} from '#shared/locales/registry.ts'
import type { Log } from '#shared/types/log.ts'

type Messages = ReadonlyMap<string, string>

/** Read when the first text is shown, because reading them at the start would delay the browser. */
const messages = new Map<Locale, Messages>()
let currentLocale: Locale = DEFAULT_LOCALE
const listeners: ((locale: Locale) => void)[] = []

/**
 * Returns the saved language if it is available, or the system's. Some systems have to run a program to find that out.
 */
export const resolveStartLocale = (savedLocale: string | null | undefined, systemLocale?: string): Locale => {
  const saved = resolveDisplayLocale(savedLocale)
  if (savedLocale && saved.sameLanguage) return saved.display
  return resolveDisplayLocale(systemLocale ?? appFacts.systemLocale.language).display
}

export const initMainI18n = (
  savedLocale: string | null | undefined,
  log?: Log,
  systemLocale?: string,
): void => {
  switchTo(resolveStartLocale(savedLocale, systemLocale))
  log?.info('[MainI18n] Initialized', { locale: currentLocale })
}

/** Keeps the current language when the new one is unknown or its messages cannot be read. */
export const setMainLocale = (locale: string): void => {
  const next = normalizeLocale(locale)
  if (next && messagesOf(next).size > 0) switchTo(next)
}

const switchTo = (next: Locale): void => {
  currentLocale = next
  for (const listener of listeners) {
    try {
      listener(next)
    } catch {
      // A menu that cannot change its language must not keep the others from doing so.
    }
  }
}

export const getMainLocale = (): Locale => currentLocale

/** Listeners are called after every switch, also to the same language. */
export const onLocaleChange = (listener: (locale: Locale) => void): void => {
  listeners.push(listener)
}

/**
 * Translates a message. Placeholders are replaced in one pass, so a subject that contains "{from}" stays unchanged.
 * Numbers are written in the digits of the language. An unknown key is returned itself.
 */
export const t = (key: string, values: Readonly<Record<string, string | number>> = {}): string => {
  const text = messagesOf(currentLocale).get(key) ?? messagesOf(DEFAULT_LOCALE).get(key) ?? key
  return text.replace(/\{(\w+)\}/g, (placeholder, name: string) => {
    const value = Object.hasOwn(values, name) ? values[name] : placeholder
    return typeof value === 'number' ? value.toLocaleString(currentLocale) : String(value)
  })
}

/**
 * Returns nothing when the file cannot be read. The next call tries again, because the process may just have had too
 * many open files.
 */
const messagesOf = (locale: Locale): Messages => {
  try {
    return messages.getOrInsertComputed(locale, readMessages)
  } catch {
    return new Map()
  }
}

const readMessages = (locale: Locale): Messages => {
  const path = new URL(`../../locales/${locale}/common.json`, import.meta.url)
  return new Map(flatten(JSON.parse(readFileSync(path, 'utf8'))))
}

export const flatten = (bundle: object, prefix = ''): [key: string, text: string][] =>
  Object.entries(bundle).flatMap(([name, value]): [string, string][] => {
    const key = prefix ? `${prefix}.${name}` : name
    if (typeof value === 'string') return [[key, value]]
    if (Array.isArray(value)) return [[key, JSON.stringify(value)]]
    return typeof value === 'object' && value !== null ? flatten(value, key) : []
  })
