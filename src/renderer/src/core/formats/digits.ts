import { getNumberFormat, uiLocale } from '../i18n/i18n.ts'

/** In the digits of the UI's language, without a separator of thousands: a year, a clock time, a width in pixels. */
export const inDigits = (value: number): string =>
  getNumberFormat(uiLocale(), { useGrouping: false }).format(value)

/** "05" */
export const inTwoDigits = (value: number): string =>
  getNumberFormat(uiLocale(), { minimumIntegerDigits: 2 }).format(value)

const ARABIC_ZERO = 0x660

/** For what is typed: keyboards have the digits of their language, and input methods for Japanese or Chinese wide ones. */
export const withLatinDigits = (text: string): string =>
  text.normalize('NFKC').replace(/[٠-٩]/g, digit => String(digit.charCodeAt(0) - ARABIC_ZERO))
