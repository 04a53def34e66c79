import { useI18n } from 'vue-i18n'
import { useDateFormat } from '#renderer/core/i18n/date-locale.ts'
import { getDateTimeFormat } from '#renderer/core/i18n/i18n.ts'

const MINUTE_MS = 60_000
const HOUR_MS = 60 * MINUTE_MS
const DAY_MS = 24 * HOUR_MS

/**
 * Returns a function that writes how long ago something was, such as "3 h ago", and the date of what is older than
 * `longestMs`, a day by default. An invalid time stays as it is.
 */
export const useTimeLabel = ({ longestMs = DAY_MS } = {}): ((iso: string) => string) => {
  const { t, locale } = useI18n()
  const { dateLocale } = useDateFormat(locale)
  return iso => {
    const time = Date.parse(iso)
    if (Number.isNaN(time)) return iso
    const age = Date.now() - time
    if (age < MINUTE_MS) return t('emailbrain.time.justNow')
    if (age >= longestMs)
      return getDateTimeFormat(dateLocale.value, {
        year: 'numeric',
        month: 'numeric',
        day: 'numeric',
      }).format(time)
    if (age < HOUR_MS) return t('emailbrain.time.minutesAgo', { n: Math.floor(age / MINUTE_MS) })
    if (age < DAY_MS) return t('emailbrain.time.hoursAgo', { n: Math.floor(age / HOUR_MS) })
    const days = Math.floor(age / DAY_MS)
    return t('emailbrain.time.daysAgo', { n: days }, days)
  }
}

export const WEEK_MS = 7 * DAY_MS
