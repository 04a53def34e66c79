// The messages that the main process shows itself: menus, dialogs and notices. They come from the bundles of the
// UI, and English shows wherever a bundle lacks one.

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

/** Read for the first text that shows. At the start that would hold up the browser. */
const messages = new Map<Locale, Messages>()
let currentLocale: Locale = DEFAULT_LOCALE
const listeners: ((locale: Locale) => void)[] = []

/** The saved language when there is one for it, else the system's. Some systems run a program to tell that. */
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

/** Stays with the present language when the new one is unknown or its bundle cannot be read. */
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
      // A menu that fails to follow must not keep the others in the old language.
    }
  }
}

export const getMainLocale = (): Locale => currentLocale

/** Called after every switch, also to the same language. */
export const onLocaleChange = (listener: (locale: Locale) => void): void => {
  listeners.push(listener)
}

/**
 * All placeholders are filled in one pass and texts go in as they are: a subject that reads "{from}" stays one. Numbers
 * get the digits of the language. A key that no bundle holds shows itself.
 */
export const t = (key: string, values: Readonly<Record<string, string | number>> = {}): string => {
  const text = messagesOf(currentLocale).get(key) ?? messagesOf(DEFAULT_LOCALE).get(key) ?? key
  return text.replace(/\{(\w+)\}/g, (placeholder, name: string) => {
    const value = Object.hasOwn(values, name) ? values[name] : placeholder
    return typeof value === 'number' ? value.toLocaleString(currentLocale) : String(value)
  })
}

/** Empty for a bundle that cannot be read. The next text tries again: a process can have too many files open. */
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
