import { formatMailRowTime } from '#renderer/core/formats/mail-time.ts'
import { type DateFormatPreference, resolveDateLocale } from '#renderer/core/i18n/date-locale.ts'

const SAMPLE_TIME = new Date(2026, 11, 24, 12).toISOString()
/** A day in another year, so that the sample shows its year too. */
const TODAY = new Date(2027, 0, 1)

/** Writes a date as the message list would with this choice, whatever is chosen now. */
export const _dateSampleFor = (choice: DateFormatPreference, autoDateLocale: string): string =>
  formatMailRowTime(SAMPLE_TIME, resolveDateLocale(choice, autoDateLocale, []), TODAY)
