import { formatDigits, formatTwoDigits } from '#renderer/core/formats/digits.ts'
import { i18n, uiLocale } from '#renderer/core/i18n/i18n.ts'

/** Labels by language and minute of the day. Each event of a week needs several, and translating them is slow. */
const labels = new Map<string, string>()

/** A time such as "9 AM" or "9:30 AM". An hour of 9.5 is half past nine. */
export const clockLabel = (hour: number): string => {
  const minutes = Math.round(hour * 60) % (24 * 60)
  const key = `${uiLocale()} ${minutes}`
  const label = labels.get(key) ?? translate(Math.floor(minutes / 60), minutes % 60)
  labels.set(key, label)
  return label
}

/** A time such as "9:00", also for 21:00: the text around it says "AM" or "PM". */
export const fullClock = ({ hour, minute }: Readonly<{ hour: number; minute: number }>): string =>
  `${formatDigits(hour % 12 || 12)}:${formatTwoDigits(minute)}`

/** Chinese, Japanese and Korean write this word after a full hour, but not after a time with minutes. */
const HOUR_WORD = /[時时시]$/

const translate = (hour: number, minute: number): string => {
  const labelOf = (n: string) => i18n.global.t(hour < 12 ? 'calendar.hourAm' : 'calendar.hourPm', { n })
  return minute
    ? labelOf(fullClock({ hour, minute })).replace(HOUR_WORD, '')
    : labelOf(formatDigits(hour % 12 || 12))
}
