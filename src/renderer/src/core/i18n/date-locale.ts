// In which order dates are written: as the user has chosen, else as usual in the region of the system.

import { useEventListener } from '@vueuse/core'
import { type ComputedRef, computed, type Ref, shallowRef } from 'vue'
import { readFromMain } from '../bridge.ts'

/** The locale that has the chosen order: day first, month first, year first. */
const EXPLICIT_LOCALE = { DMY: 'en-GB', MDY: 'en-US', YMD: 'ja-JP' } as const

export type DateFormatPreference = 'auto' | keyof typeof EXPLICIT_LOCALE

/** The choices, in the order in which they are offered. */
export const DATE_FORMATS: readonly DateFormatPreference[] = ['auto', 'DMY', 'MDY', 'YMD']

const STORAGE_KEY = 'vedovud.dateFormat'

const isExplicit = (value: unknown): value is keyof typeof EXPLICIT_LOCALE =>
  typeof value === 'string' && Object.hasOwn(EXPLICIT_LOCALE, value)

const readStored = (): DateFormatPreference => {
  const stored = localStorage.getItem(STORAGE_KEY)
  return isExplicit(stored) ? stored : 'auto'
}

const chosenFormat = shallowRef<DateFormatPreference>()
/** Reads the storage when the first date is shown. */
const dateFormat = computed(() => chosenFormat.value ?? readStored())

const setDateFormat = (preference: DateFormatPreference): void => {
  chosenFormat.value = preference
  localStorage.setItem(STORAGE_KEY, preference)
}

// The user has chosen another one in another window.
useEventListener('storage', ({ key }) => {
  if (key === STORAGE_KEY) chosenFormat.value = readStored()
})

/** "TW" for "zh-Hant-TW"; null for a tag without a country, such as "es-419". */
export const regionOf = (tag: string | null | undefined): string | null => {
  if (!tag) return null
  const region = parsedRegionOf(tag)
  if (region && /^[A-Z]{2}$/.test(region)) return region
  const subtag = tag.split('-').find((part, index) => index > 0 && /^[A-Za-z]{2}$/.test(part))
  return subtag?.toUpperCase() ?? null
}

const parsedRegionOf = (tag: string): string | undefined => {
  try {
    return new Intl.Locale(tag).region
  } catch {
    return undefined
  }
}

/** The tags that tell the user's region: the system's own setting first, then its languages. */
export const systemRegions = (): readonly string[] => {
  const region = readFromMain(main => main.locale?.getSystemRegion())
  return region ? [region, ...navigator.languages] : navigator.languages
}

export const resolveDateLocale = (
  preference: DateFormatPreference,
  uiLocale: string,
  regionHints: readonly string[],
): string => {
  if (preference !== 'auto') return EXPLICIT_LOCALE[preference]
  const region = regionHints.map(regionOf).find(found => found !== null)
  const [name = ''] = uiLocale.toLowerCase().split('-', 1)
  // The UI's region, which is replaced, also tells the script of Chinese.
  const language = name === 'zh' ? `zh-${new Intl.Locale(uiLocale).maximize().script}` : name || 'en'
  if (!region) return uiLocale
  // Arabic has other digits in some regions. Dates would then differ from all other numbers around them.
  const [tag, digits] = [`${language}-${region}`, digitsOf(uiLocale)]
  return digitsOf(tag) === digits ? tag : `${tag}-u-nu-${digits}`
}

const digitsOf = (locale: string): string => new Intl.NumberFormat(locale).resolvedOptions().numberingSystem

type DateFormat = Readonly<{
  dateFormat: ComputedRef<DateFormatPreference>
  setDateFormat: (preference: DateFormatPreference) => void
  /** The locale in which dates are written. */
  dateLocale: ComputedRef<string>
  /** The locale of "auto", also while something else is chosen. */
  autoDateLocale: ComputedRef<string>
}>

export const useDateFormat = (uiLocale: Readonly<Ref<string>>): DateFormat => ({
  dateFormat,
  setDateFormat,
  dateLocale: computed(() => resolveDateLocale(dateFormat.value, uiLocale.value, systemRegions())),
  autoDateLocale: computed(() => resolveDateLocale('auto', uiLocale.value, systemRegions())),
})
