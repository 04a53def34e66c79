// When the calendar is fetched in the background, and the local dates that this is reckoned with. Days are steps of
// the calendar, never of 24 hours: a clock change would move them.

const MINUTE_MS = 60_000
const HOUR_MS = 60 * MINUTE_MS

export const MASTER_TICK_MS = MINUTE_MS
/** How often to look again whether a calendar is connected: while one is, and while none is. */
export const CONN_PROBE_INTERVAL_MS = 30 * MINUTE_MS
export const DISCONNECTED_PROBE_INTERVAL_MS = 5 * MINUTE_MS
/** For one window fetched in the background. */
export const BG_TIMEOUT_MS = 2 * MINUTE_MS
export const PRUNE_INTERVAL_MS = 24 * HOUR_MS
/** Cached events further away than this are pruned. */
export const PRUNE_MARGIN_MONTHS = 7
/** Doubled with each failure of a band, up to the band's own interval. */
export const RETRY_BASE_MS = MINUTE_MS

const WORKING_DAY_EOD_HOUR = 18

/** How a fetch ends that a newer one has replaced before it started. */
export class CalendarFetchSupersededError extends Error {
  override readonly name = 'CalendarFetchSupersededError'

  constructor() {
    super('calendar fetch superseded')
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

/** Two fetches with the same key may share one answer. */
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

/** Keeps the day of the month; what the month lacks rolls over into the next. */
export const addMonths = (time: Date, months: number): Date => {
  const moved = new Date(time)
  moved.setMonth(moved.getMonth() + months)
  return moved
}

/** The Sunday on or before. */
export const startOfWeek = (time: Date): Date => startOfDay(addDays(startOfDay(time), -time.getDay()))

export const weekAlignedMonths = (time: Date, months: number): Date => startOfWeek(addMonths(time, months))

export const seg = (start: Date, end: Date): Readonly<{ start: string; end: string }> => ({
  start: start.toISOString(),
  end: end.toISOString(),
})

const SUNDAY = 0
const MONDAY = 1

/** Six in the evening of the working day before today. */
export const lastWorkingDayEndOfDayIso = (now = new Date()): string => {
  const weekday = now.getDay()
  const daysBack = weekday === MONDAY ? 3 : weekday === SUNDAY ? 2 : 1
  const end = addDays(startOfDay(now), -daysBack)
  end.setHours(WORKING_DAY_EOD_HOUR, 0, 0, 0)
  return end.toISOString()
}
