// The language of the UI: where it comes from, how it changes, and what follows it.

import {
  DEFAULT_LOCALE,
  type Locale,
  localeDir,
  resolveDisplayLocale,
  SUPPORTED_LOCALES,
} from '#shared/locales/registry.ts'
import { callMain, listenToMain, readFromMain } from '../bridge.ts'
import { writePreference } from '../preferences/write-preference.ts'
import { resolveCjkPref } from './cjk-fonts.ts'
import { ensureMessages, i18n } from './messages.ts'

export { followComputerZone, getDateTimeFormat, getNumberFormat } from './intl-formats.ts'
export { i18n } from './messages.ts'

let lastSwitch = 0

export const uiLocale = (): string => i18n.global.locale.value
export const isRTL = (): boolean => localeDir(uiLocale()) === 'rtl'

/** Turns a distance on the screen into one along the reading direction. */
export const inlineDirFactor = (): 1 | -1 => (isRTL() ? -1 : 1)

/** Sets the language before the first paint: the user's choice, else the one nearest to the system's. */
export const initI18n = async (): Promise<void> => {
  const { display, exact } = resolveDisplayLocale(readFromMain(main => main.locale?.get()))
  const isAvailable = await ensureMessages(display)
  const locale = isAvailable ? display : DEFAULT_LOCALE
  // Nobody has chosen this language, so the main process speaks it too but does not store it.
  if (!exact || !isAvailable) void callMain(main => main.locale?.change(locale, { persist: false }))
  applyLocale(locale)
  listenToMain(main => main.locale?.onChosen(chosen => void followChoice(chosen)))
}

/** Follows the language that the user has chosen in another window. */
const followChoice = async (chosen: string): Promise<void> => {
  const ownSwitch = ++lastSwitch
  const { display } = resolveDisplayLocale(chosen)
  if ((await ensureMessages(display)) && ownSwitch === lastSwitch) applyLocale(display)
}

/** Changes the language and returns whether the UI now speaks it. The last of several switches wins. */
export const setLocale = async (code: string): Promise<boolean> => {
  const locale = SUPPORTED_LOCALES.find(supported => supported === code)
  if (!locale) return false
  const ownSwitch = ++lastSwitch
  if (!(await ensureMessages(locale)) || ownSwitch !== lastSwitch) return false
  const isStored = await writePreference('locale', main => main.config?.setLocale(locale))
  if (!isStored || ownSwitch !== lastSwitch) return false
  applyLocale(locale)
  return true
}

const applyLocale = (locale: Locale): void => {
  i18n.global.locale.value = locale
  const root = document.documentElement
  root.lang = locale
  root.dir = localeDir(locale)
  const cjk = resolveCjkPref(locale, navigator.languages)
  if (cjk) root.dataset.cjk = cjk
  else delete root.dataset.cjk
}
