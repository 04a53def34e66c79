// The hours of a day in the reference zone, and the local time of other zones at each of them. Hours are clock hours:
// on the day of a clock change, they differ from the time since midnight.

import { type ZonedParts, zonedParts, zonedWallClockToUtc } from '#shared/calendar/zoned-time.ts'

export const WEEKDAY_KEYS = ['Sun', 'Mon', 'Tue', 'Wed', 'Thu', 'Fri', 'Sat'].map(day => `calendar.day${day}`)

const HOURS_OF_DAY = 24
const DAY_MIN = HOURS_OF_DAY * 60

type Clock = Readonly<Pick<ZonedParts, 'hour' | 'minute'>>
type WorkHours = Readonly<{ start: number; end: number }>

export type PlannerCell = Clock &
  Readonly<{
    /** The first hour of a day in this zone. */
    isDivider: boolean
    weekdayKey: string
    dayNum: number
    monthKey: string
    offHours: boolean
  }>

export type PlannerRow = Readonly<{ tz: string; isRef: boolean; cells: readonly PlannerCell[] }>

export type GutterColumn = Readonly<{
  tz: string
  cells: readonly (Clock & Readonly<{ offHours: boolean }>)[]
  /** Distance in minutes from the top of the column to the zone's midnight. Null when no midnight is shown. */
  midnightMinutes: number | null
}>

/** `dayStart` is the instant at which the day begins in the reference zone. */
export const buildPlannerRows = (
  dayStart: Date,
  referenceTz: string,
  zones: readonly string[],
  workHours: WorkHours,
): readonly PlannerRow[] => {
  const hours = hoursOfDay(dayStart, referenceTz, 0, HOURS_OF_DAY)
  return zones.map(tz => ({
    tz,
    isRef: tz === referenceTz,
    cells: hours.map(instant => {
      const { hour, minute, weekday, day, month } = zonedParts(instant, tz)
      return {
        hour,
        minute,
        isDivider: hour === 0,
        weekdayKey: WEEKDAY_KEYS[weekday] ?? '',
        dayNum: day,
        monthKey: `calendar.monthShort.${month}`,
        offHours: isOffHours(hour, workHours),
      }
    }),
  }))
}

export const buildGutterColumns = (
  dayStart: Date,
  referenceTz: string,
  zones: readonly string[],
  workStart = 8,
  workEnd = 19,
  firstHour = 0,
  endHour = HOURS_OF_DAY,
): readonly GutterColumn[] => {
  const hours = hoursOfDay(dayStart, referenceTz, firstHour, endHour)
  return zones.map(tz => {
    const midnight = _zoneMidnightMinutes(zonedParts(dayStart, referenceTz), dayStart, referenceTz, tz)
    const isInSight = midnight !== null && firstHour * 60 <= midnight && midnight < endHour * 60
    return {
      tz,
      cells: hours.map(instant => {
        const { hour, minute } = zonedParts(instant, tz)
        return { hour, minute, offHours: isOffHours(hour, { start: workStart, end: workEnd }) }
      }),
      midnightMinutes: isInSight ? midnight - firstHour * 60 : null,
    }
  })
}

const hoursOfDay = (dayStart: Date, zone: string, first: number, end: number): readonly Date[] => {
  const { year, month, day } = zonedParts(dayStart, zone)
  return Array.from({ length: Math.max(0, end - first) }, (_, index) =>
    zonedWallClockToUtc(year, month, day, first + index, 0, zone),
  )
}

const isOffHours = (hour: number, { start, end }: WorkHours): boolean => hour < start || hour >= end

const minuteOfDay = ({ hour, minute }: Clock): number => hour * 60 + minute

/** When it is midnight in the zone, in minutes of the reference zone's day. Null when both days begin together. */
const _zoneMidnightMinutes = (
  { year, month, day }: Pick<ZonedParts, 'year' | 'month' | 'day'>,
  dayStart: Date,
  referenceTz: string,
  zone: string,
): number | null => {
  const expected = (DAY_MIN - minuteOfDay(zonedParts(dayStart, zone))) % DAY_MIN
  if (expected === 0) return null
  const instant = zonedWallClockToUtc(year, month, day, 0, expected, referenceTz)
  // One of the two clocks may have changed since the day began.
  const residue = minuteOfDay(zonedParts(instant, zone))
  const correction = residue > DAY_MIN / 2 ? DAY_MIN - residue : -residue
  return (expected + correction + DAY_MIN) % DAY_MIN || null
}

export const periodKey = (hour: number): string =>
  hour < 12 ? 'calendar.timezone.am' : 'calendar.timezone.pm'
