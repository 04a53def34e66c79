import { getNumberFormat, uiLocale } from '../i18n/i18n.ts'

/**
 * Writes a number in the digits of the UI language, without thousands separators: a year, a time, a width in pixels.
 */
export const formatDigits = (value: number): string =>
  getNumberFormat(uiLocale(), { useGrouping: false }).format(value)

/** Writes a number with at least two digits, such as "05". */
export const formatTwoDigits = (value: number): string =>
  getNumberFormat(uiLocale(), { minimumIntegerDigits: 2 }).format(value)

const ARABIC_ZERO = 0x660

/**
 * Turns typed digits into 0 to 9. Arabic keyboards have digits of their own, and Japanese and Chinese input methods
 * type wide ones.
 */
export const toLatinDigits = (text: string): string =>
  text.normalize('NFKC').replace(/[٠-٩]/g, digit => String(digit.charCodeAt(0) - ARABIC_ZERO))
