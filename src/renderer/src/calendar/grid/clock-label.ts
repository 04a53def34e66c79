import { inDigits, inTwoDigits } from '#renderer/core/formats/digits.ts'
import { i18n, uiLocale } from '#renderer/core/i18n/i18n.ts'

/** By language and minute of the day. Each event of a week asks for several, and a translation is slow beside them. */
const labels = new Map<string, string>()

/** "9 AM" or "9:30 AM" for an hour of the day, where 9.5 is half past nine. */
export const clockLabel = (hour: number): string => {
  const minutes = Math.round(hour * 60) % (24 * 60)
  const key = `${uiLocale()} ${minutes}`
  const label = labels.get(key) ?? translate(Math.floor(minutes / 60), minutes % 60)
  labels.set(key, label)
  return label
}

/** "9:00", also for 21:00: the half of the day stands beside it. */
export const fullClock = ({ hour, minute }: Readonly<{ hour: number; minute: number }>): string =>
  `${inDigits(hour % 12 || 12)}:${inTwoDigits(minute)}`

/** Chinese, Japanese and Korean end a whole hour with this word, and a time with minutes without it. */
const HOUR_WORD = /[時时시]$/

const translate = (hour: number, minute: number): string => {
  const labelOf = (n: string) => i18n.global.t(hour < 12 ? 'calendar.hourAm' : 'calendar.hourPm', { n })
  return minute
    ? labelOf(fullClock({ hour, minute })).replace(HOUR_WORD, '')
    : labelOf(inDigits(hour % 12 || 12))
}
