import { getNumberFormat, uiLocale } from '../i18n/i18n.ts'

/** A day, an hour or a year in the digits of the UI's language, as in its written dates. */
export const inDigits = (value: number): string =>
  getNumberFormat(uiLocale(), { useGrouping: false }).format(value)

/** "05" */
export const inTwoDigits = (value: number): string =>
  getNumberFormat(uiLocale(), { minimumIntegerDigits: 2 }).format(value)
