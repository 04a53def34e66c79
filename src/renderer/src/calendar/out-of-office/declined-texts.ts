import { getDateTimeFormat } from '#renderer/core/i18n/i18n.ts'
import { calendarTimeMs } from '#shared/calendar/event-time.ts'
import type { DeclinedMeeting } from '#shared/types/calendar-event.ts'

const DAY = { weekday: 'short', month: 'short', day: 'numeric' } as const
const TIME = { hour: 'numeric', minute: '2-digit' } as const

/** A time such as "Wed, May 8, 9:00 AM – 11:00 AM". Empty when a time cannot be read. */
export const declinedTime = (
  { start, end }: Pick<DeclinedMeeting, 'start' | 'end'>,
  timeZone: string,
  locale: string,
): string => {
  const [startMs, endMs] = [calendarTimeMs(start, timeZone), calendarTimeMs(end, timeZone)]
  if (startMs === null || endMs === null) return ''
  const dayOf = (ms: number) => getDateTimeFormat(locale, { ...DAY, timeZone }).format(ms)
  const timeOf = (ms: number) => getDateTimeFormat(locale, { ...TIME, timeZone }).format(ms)
  const endDay = dayOf(startMs) === dayOf(endMs) ? '' : `${dayOf(endMs)}, `
  return `${dayOf(startMs)}, ${timeOf(startMs)} – ${endDay}${timeOf(endMs)}`
}

/** An organiser such as "Ben <ben@example.com>", or as much of it as is known. */
export const declinedOrganiser = ({
  organizerName,
  organizerEmail,
}: Pick<DeclinedMeeting, 'organizerName' | 'organizerEmail'>): string => {
  const [name, address] = [organizerName?.trim() ?? '', organizerEmail?.trim() ?? '']
  const areBoth = name && address && name.toLowerCase() !== address.toLowerCase()
  return areBoth ? `${name} <${address}>` : name || address
}
