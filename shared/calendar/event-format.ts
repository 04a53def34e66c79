// Writes the day and the time of an event for people. A time that cannot be read gives an empty text.

import { isValidTimeZone } from './zoned-time.ts'

const RANGE_DASH = ' – '
const FULL_DATE = { weekday: 'short', month: 'short', day: 'numeric', year: 'numeric' } as const

type EventTime = string | null | undefined

/** An all-day event ends at the midnight after its last day, which is not written. */
export const formatEventDate = (
  start: EventTime,
  end: EventTime,
  timeZone?: string | null,
  locale = 'en-US',
  isAllDay = false,
): string => {
  const times = readTimes(start, end)
  if (!times) return ''
  const [first, given] = times
  const last = isAllDay ? Math.max(first, given - 1) : given
  const zone = zoneOrUtc(timeZone)
  const format = (time: number, options: Intl.DateTimeFormatOptions) =>
    new Intl.DateTimeFormat(locale, { ...options, timeZone: zone }).format(time)
  const [firstDay, lastDay] = [first, last].map(time =>
    Temporal.Instant.fromEpochMilliseconds(time).toZonedDateTimeISO(zone).toPlainDate(),
  )
  if (firstDay && lastDay?.equals(firstDay)) return format(first, FULL_DATE)
  const startFormat =
    firstDay?.year === lastDay?.year ? ({ month: 'short', day: 'numeric' } as const) : FULL_DATE
  return `${format(first, startFormat)}${RANGE_DASH}${format(last, FULL_DATE)}`
}

export const formatEventTimeRange = (
  start: EventTime,
  end: EventTime,
  timeZone?: string | null,
  locale = 'en-US',
): Readonly<{ range: string; zoneLabel: string }> => {
  const times = readTimes(start, end)
  if (!times) return { range: '', zoneLabel: '' }
  const zone = zoneOrUtc(timeZone)
  const clock = new Intl.DateTimeFormat(locale, { hour: 'numeric', minute: '2-digit', timeZone: zone })
  const named = new Intl.DateTimeFormat(locale, { timeZone: zone, timeZoneName: 'short' })
  const zoneLabel = named.formatToParts(times[0]).find(({ type }) => type === 'timeZoneName')?.value ?? ''
  return { range: times.map(time => clock.format(time)).join(RANGE_DASH), zoneLabel }
}

const readTimes = (start: EventTime, end: EventTime): readonly [number, number] | null => {
  const [first, last] = [Date.parse(start ?? ''), Date.parse(end ?? '')]
  return Number.isNaN(first) || Number.isNaN(last) ? null : [first, last]
}

/** Falls back to UTC: the name comes from strangers, and a formatter throws at one that it does not know. */
const zoneOrUtc = (timeZone: string | null | undefined): string =>
  timeZone && isValidTimeZone(timeZone) ? timeZone : 'UTC'
