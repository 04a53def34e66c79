// Converts between instants and the wall clock of a time zone. The calendar shows every day in one reference
// zone, which need not be the computer's. The zones' rules are those of `Intl`.

export type ZonedParts = Readonly<{
  year: number
  /** The month, from 1 to 12. */
  month: number
  day: number
  hour: number
  minute: number
  second: number
  /** The weekday, where 0 is Sunday. */
  weekday: number
}>

export type ZonedDay = Readonly<{ dateUtc: Date; year: number; month: number; day: number }>

const MINUTE_MS = 60_000

const _WEEKDAY_IDX: Readonly<Record<string, number>> = {
  Sun: 0,
  Mon: 1,
  Tue: 2,
  Wed: 3,
  Thu: 4,
  Fri: 5,
  Sat: 6,
}

/** Keeps the formatters, which are slow to make: a calendar asks for the parts many times per drawing. */
const _partsFmtCache = new Map<string, Intl.DateTimeFormat>()

const _partsFmt = (zone: string): Intl.DateTimeFormat => {
  const known = _partsFmtCache.get(zone)
  if (known) return known
  const formatter = new Intl.DateTimeFormat('en-US', {
    timeZone: zone,
    year: 'numeric',
    month: '2-digit',
    day: '2-digit',
    hour: '2-digit',
    minute: '2-digit',
    second: '2-digit',
    weekday: 'short',
    hour12: false,
  })
  _partsFmtCache.set(zone, formatter)
  return formatter
}

/** Throws for an unknown zone and an invalid instant. */
export const zonedParts = (instant: Date, zone: string): ZonedParts => {
  const parts: Partial<Record<Intl.DateTimeFormatPartTypes, string>> = {}
  for (const { type, value } of _partsFmt(zone).formatToParts(instant)) parts[type] = value
  return {
    year: Number(parts.year ?? 1970),
    month: Number(parts.month ?? 1),
    day: Number(parts.day ?? 1),
    // Some formatters call midnight 24.
    hour: Number(parts.hour ?? 0) % 24,
    minute: Number(parts.minute ?? 0),
    second: Number(parts.second ?? 0),
    weekday: _WEEKDAY_IDX[parts.weekday ?? 'Sun'] ?? 0,
  }
}

const _tzOffsetMinutes = (instant: Date, zone: string): number => {
  const { year, month, day, hour, minute, second } = zonedParts(instant, zone)
  const wallClock = Date.UTC(year, month - 1, day, hour, minute, second)
  return Math.round((wallClock - instant.getTime()) / MINUTE_MS)
}

/**
 * Looks up the offset twice and no more. That decides what becomes of a time that a clock change skips or
 * repeats, and every part of the calendar has to agree on it.
 */
export const zonedWallClockToUtc = (
  year: number,
  month: number,
  day: number,
  hour: number,
  minute: number,
  zone: string,
): Date => {
  const guess = Date.UTC(year, month - 1, day, hour, minute)
  const firstOffset = _tzOffsetMinutes(new Date(guess), zone)
  const candidate = new Date(guess - firstOffset * MINUTE_MS)
  const secondOffset = _tzOffsetMinutes(candidate, zone)
  return secondOffset === firstOffset ? candidate : new Date(guess - secondOffset * MINUTE_MS)
}

export const zonedDayStartUtc = (year: number, month: number, day: number, zone: string): Date =>
  zonedWallClockToUtc(year, month, day, 0, 0, zone)

/** `firstDay` is the weekday with which a week begins; 0 is Sunday. */
export const startOfZonedWeek = (instant: Date, zone: string, firstDay = 0): Date => {
  const { weekday } = zonedParts(instant, zone)
  return zonedWeekDay(instant, zone, -((weekday - firstDay + 7) % 7)).dateUtc
}

/**
 * Returns the day that lies `index` days after `weekStart`. Steps are calendar days, so that a clock change
 * moves none.
 */
export const zonedWeekDay = (weekStart: Date, zone: string, index: number): ZonedDay => {
  const first = zonedParts(weekStart, zone)
  const date = new Date(Date.UTC(first.year, first.month - 1, first.day + index))
  const [year, month, day] = [date.getUTCFullYear(), date.getUTCMonth() + 1, date.getUTCDate()]
  return { dateUtc: zonedDayStartUtc(year, month, day, zone), year, month, day }
}

export const zonedDecimalHour = (instant: Date, zone: string): number => {
  const { hour, minute, second } = zonedParts(instant, zone)
  return hour + minute / 60 + second / 3600
}

/** Returns a text such as "2024-01-05T07:03:09". */
export const zonedWallClockISO = (instant: Date, zone: string): string => {
  const { year, month, day, hour, minute, second } = zonedParts(instant, zone)
  const [mm, dd, h, m, s] = [month, day, hour, minute, second].map(part => String(part).padStart(2, '0'))
  return `${String(year).padStart(4, '0')}-${mm}-${dd}T${h}:${m}:${s}`
}

export const isValidTimeZone = (zone: string): boolean => {
  try {
    new Intl.DateTimeFormat('en-US', { timeZone: zone })
    return true
  } catch {
    return false
  }
}

export const systemTimeZone = (): string => {
  try {
    return new Intl.DateTimeFormat().resolvedOptions().timeZone || 'UTC'
  } catch {
    return 'UTC'
  }
}

/** Returns a name such as "EST" or "GMT+1", or an empty text when there is none. */
export const shortZoneAbbr = (instant: Date, zone: string, locale = 'en-US'): string => {
  try {
    const formatter = new Intl.DateTimeFormat(locale, { timeZone: zone, timeZoneName: 'short' })
    return formatter.formatToParts(instant).find(({ type }) => type === 'timeZoneName')?.value ?? ''
  } catch {
    return ''
  }
}
