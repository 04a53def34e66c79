import { formatMailRowTime } from '#renderer/core/formats/mail-time.ts'
import { type DateFormatPreference, resolveDateLocale } from '#renderer/core/i18n/date-locale.ts'

const SAMPLE_TIME = new Date(2026, 11, 24, 12).toISOString()
/** In another year, so that the sample has its year too. */
const TODAY = new Date(2027, 0, 1)

/** How the message list writes a date with this choice, whatever is chosen now. */
export const _dateSampleFor = (choice: DateFormatPreference, autoDateLocale: string): string =>
  formatMailRowTime(SAMPLE_TIME, resolveDateLocale(choice, autoDateLocale, []), TODAY)
