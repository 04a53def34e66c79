/*
 * Formats a date without its year, such as "Thu, Mar 12".
 */
import { getDateTimeFormat } from '#renderer/core/i18n/i18n.ts'

export const formatSlotDate = (date: Date, locale: string): string =>
  getDateTimeFormat(locale, { weekday: 'short', month: 'short', day: 'numeric' }).format(date)
