// How far ahead people can book. All dates are calendar days: an instant could be another day in another zone.

import { systemTimeZone } from '#shared/calendar/zoned-time.ts'
import { dayOf, daysBetween, isCalendarDay } from '../../days.ts'

/** "indefinite" has no end. */
export type BookingWindowType = 'rolling_days' | 'date_range' | 'indefinite'

export type BookingWindow = Readonly<{
  schedulingWindowType: string | null
  schedulingWindowDays?: number | string | null
  schedulingWindowStart: string | null
  schedulingWindowEnd: string | null
}>

export const UNBOUNDED_WINDOW_TYPE = 'indefinite'

export const ROLLING_DAYS_DEFAULT = 60

/** The web pages store "unlimited" for a window without an end. */
export const normalizeSchedulingWindowType = (type: string | null | undefined): BookingWindowType => {
  if (type === UNBOUNDED_WINDOW_TYPE || type === 'unlimited') return UNBOUNDED_WINDOW_TYPE
  return type === 'date_range' ? type : 'rolling_days'
}

/** The day with which the text begins. For any other time, the day on which it falls in the computer's zone. */
export const parseWindowDate = (text: string | null | undefined): string | undefined => {
  if (!text) return undefined
  const [day] = /^\d{4}-\d{2}-\d{2}/.exec(text) ?? []
  if (day) return isCalendarDay(day) ? day : undefined
  const instant = new Date(text)
  return Number.isNaN(instant.getTime()) ? undefined : dayOf(instant, systemTimeZone())
}

/** Whether nobody can book any more, or ever could. */
export const schedulingWindowHasEnded = (window: BookingWindow, now = new Date()): boolean => {
  const { schedulingWindowDays: dayCount } = window
  switch (normalizeSchedulingWindowType(window.schedulingWindowType)) {
    case 'indefinite':
      return false
    case 'rolling_days':
      return dayCount !== undefined && Number(dayCount) < 1
    case 'date_range': {
      const today = dayOf(now, systemTimeZone())
      const daysUntil = (text: string | null): number | undefined => {
        const day = parseWindowDate(text)
        return day === undefined ? undefined : daysBetween(today, day)
      }
      const first = daysUntil(window.schedulingWindowStart) ?? 0
      const last = daysUntil(window.schedulingWindowEnd) ?? (Number(dayCount) || ROLLING_DAYS_DEFAULT)
      return last < 0 || first > last
    }
  }
}
