// Formats the times of booking links and bookings.

import { getDateTimeFormat, i18n, uiLocale } from '#renderer/core/i18n/i18n.ts'
import type { SchedulingBooking, SchedulingEventType } from '#shared/types/scheduling.ts'
import {
  normalizeSchedulingWindowType,
  parseWindowDate,
  ROLLING_DAYS_DEFAULT,
} from '../links/booking-window.ts'

/**
 * Just the fields that describe the booking window, so a caller needs no complete link.
 */
type Window = Pick<
  SchedulingEventType,
  'schedulingWindowType' | 'schedulingWindowDays' | 'schedulingWindowStart' | 'schedulingWindowEnd'
>

const KEYS = 'calendar.scheduling.windowSummary'

/** How far ahead the link can be booked. */
export const windowSummary = (window: Window): string => {
  const { t } = i18n.global
  // The stored type is normalised first, and whatever is neither rolling days nor a complete date
  // range ends up as the indefinite text.
  const type = normalizeSchedulingWindowType(window.schedulingWindowType)
  if (type === 'rolling_days')
    return t(`${KEYS}.rollingDays`, { n: window.schedulingWindowDays || ROLLING_DAYS_DEFAULT })
  // A range with one missing or unreadable date has an undefined label here and is therefore
  // summarised as indefinite.
  const [start, end] = [window.schedulingWindowStart, window.schedulingWindowEnd].map(dayLabel)
  return type === 'date_range' && start && end
    ? t(`${KEYS}.dateRange`, { start, end })
    : t(`${KEYS}.indefinite`)
}

const dayLabel = (stored: string | null): string | undefined => {
  const day = parseWindowDate(stored)
  // Formatting in UTC makes the day independent of the viewer's zone. Midnight UTC on 1 March
  // would otherwise read as 28 February in New York.
  const format = getDateTimeFormat(uiLocale(), { dateStyle: 'medium', timeZone: 'UTC' })
  return day && format.format(new Date(day))
}

/** A time such as "8 Sept 2026, 14:00 – 14:30". An unreadable time is shown as it is. */
export const formatRange = (
  { startTime, endTime }: Pick<SchedulingBooking, 'startTime' | 'endTime'>,
  timeZone: string,
): string => {
  const [start, end] = [new Date(startTime), new Date(endTime)]
  // Formatting an invalid date throws a RangeError, so both times are checked before they reach a
  // formatter.
  if (Number.isNaN(start.getTime())) return startTime
  const clock = { timeStyle: 'short', timeZone } as const
  const from = getDateTimeFormat(uiLocale(), { dateStyle: 'medium', ...clock }).format(start)
  // The end is a time without a date. If it is unreadable, the start stands alone.
  return Number.isNaN(end.getTime()) ? from : `${from} – ${getDateTimeFormat(uiLocale(), clock).format(end)}`
}
