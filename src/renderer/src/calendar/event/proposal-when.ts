// Formats a proposed time in one line, such as "Mon, May 6 · 12:00 PM – 1:00 PM".

import { getDateTimeFormat } from '#renderer/core/i18n/i18n.ts'
import { calendarTimeMs } from '#shared/calendar/event-time.ts'

type Time = string | null | undefined

const DATE = { weekday: 'short', month: 'short', day: 'numeric' } as const
const TIME = { hour: 'numeric', minute: '2-digit', hour12: true } as const

/** Empty when the start cannot be read. */
export const formatProposalTime = (start: Time, end: Time, timeZone: string, locale: string): string => {
  const [startMs, endMs] = [start, end].map(time => (time ? calendarTimeMs(time, timeZone) : null))
  if (startMs === null || startMs === undefined) return ''
  const format = (timeMs: number, options: Intl.DateTimeFormatOptions) =>
    getDateTimeFormat(locale, { ...options, timeZone }).format(timeMs)
  const when = `${format(startMs, DATE)} · ${format(startMs, TIME)}`
  return endMs === null || endMs === undefined ? when : `${when} – ${format(endMs, TIME)}`
}
