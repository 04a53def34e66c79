// The times at which the calendar is fetched in the background, and the date arithmetic for them. Days are calendar
// days, never 24 hours, because of clock changes.

import { READ_REPLACED } from '#shared/calendar/constants.ts'

const MINUTE_MS = 60_000
const HOUR_MS = 60 * MINUTE_MS

export const MASTER_TICK_MS = MINUTE_MS
/** How often to check whether a calendar is connected: while one is, and while none is. */
export const CONN_PROBE_INTERVAL_MS = 30 * MINUTE_MS
export const DISCONNECTED_PROBE_INTERVAL_MS = 5 * MINUTE_MS
/** The time limit for fetching one window in the background. */
export const BG_TIMEOUT_MS = 2 * MINUTE_MS
export const PRUNE_INTERVAL_MS = 24 * HOUR_MS
/** Cached events that are further away than this are removed. */
export const PRUNE_MARGIN_MONTHS = 7
/** The first delay after a failure. It doubles with each further failure of a band, up to the band's own interval. */
export const RETRY_BASE_MS = MINUTE_MS

const WORKING_DAY_EOD_HOUR = 18

/** The error of a fetch that was replaced by a newer one. */
export class CalendarFetchSupersededError extends Error {
  override readonly name = 'CalendarFetchSupersededError'

  constructor() {
    super(READ_REPLACED)
  }
}

export const isAbortError = (value: unknown): boolean =>
  typeof value === 'object' && value !== null && 'name' in value && value.name === 'AbortError'

export type CalendarFetchParameters = Readonly<{
  start?: string | null
  end?: string | null
  syncToken?: string | null
  calendarIds?: readonly string[] | null
  calendarScopes?: unknown
}>

/** Fetches with the same key may share one answer. */
export const calendarFetchKey = (fetch: CalendarFetchParameters): string =>
  JSON.stringify(
    [fetch.start, fetch.end, fetch.syncToken, fetch.calendarIds, fetch.calendarScopes].map(
      part => part ?? null,
    ),
  )

const startOfDay = (time: Date): Date => {
  const day = new Date(time)
  day.setHours(0, 0, 0, 0)
  return day
}

export const addDays = (time: Date, days: number): Date => {
  const moved = new Date(time)
  moved.setDate(moved.getDate() + days)
  return moved
}

/** Keeps the day of the month. A day that the new month does not have moves into the next month. */
export const addMonths = (time: Date, months: number): Date => {
  const moved = new Date(time)
  moved.setMonth(moved.getMonth() + months)
  return moved
}

/** The Sunday of the same week. */
export const startOfWeek = (time: Date): Date => startOfDay(addDays(startOfDay(time), -time.getDay()))

export const weekAlignedMonths = (time: Date, months: number): Date => startOfWeek(addMonths(time, months))

export const seg = (start: Date, end: Date): Readonly<{ start: string; end: string }> => ({
  start: start.toISOString(),
  end: end.toISOString(),
})

const SUNDAY = 0
const MONDAY = 1

/** Six o'clock in the evening of the last working day before today. */
export const lastWorkingDayEndOfDayIso = (now = new Date()): string => {
  const weekday = now.getDay()
  const daysBack = weekday === MONDAY ? 3 : weekday === SUNDAY ? 2 : 1
  const end = addDays(startOfDay(now), -daysBack)
  end.setHours(WORKING_DAY_EOD_HOUR, 0, 0, 0)
  return end.toISOString()
}
