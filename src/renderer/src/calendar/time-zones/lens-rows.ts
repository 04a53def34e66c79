// The local time of every pinned zone at a point of the grid, or for a range.

import { type ZonedParts, zonedParts, zonedWallClockToUtc } from '#shared/calendar/zoned-time.ts'

const MINUTE_MS = 60_000
const DAY_MS = 24 * 60 * MINUTE_MS

type LensRowSpec = Readonly<{
  tz: string
  isRef: boolean
  hour: number
  minute: number
  /** How many days the zone is ahead of the reference zone. */
  dayDelta: number
  /** 0 is Sunday. */
  weekday: number
}>

type LensRangeRowSpec = Readonly<{
  tz: string
  isRef: boolean
  startHour: number
  startMinute: number
  endHour: number
  endMinute: number
  dayDelta: number
  endDayDelta: number
  weekday: number
  endWeekday: number
}>

/** `minutes` are minutes of the day in the reference zone; 1440 is the next midnight. */
export const buildLensRowSpecs = (
  dayStart: Date,
  minutes: number,
  referenceTz: string,
  zones: readonly string[],
): readonly LensRowSpec[] => {
  const { year, month, day } = zonedParts(dayStart, referenceTz)
  const instant = zonedWallClockToUtc(year, month, day, 0, minutes, referenceTz)
  const reference = zonedParts(instant, referenceTz)
  return zones.map(tz => {
    const clock = zonedParts(instant, tz)
    return {
      tz,
      isRef: tz === referenceTz,
      hour: clock.hour,
      minute: clock.minute,
      dayDelta: daysAfter(reference, clock),
      weekday: clock.weekday,
    }
  })
}

export const buildLensRangeRowSpecs = (
  start: Date,
  end: Date,
  referenceTz: string,
  zones: readonly string[],
): readonly LensRangeRowSpec[] => {
  const reference = zonedParts(start, referenceTz)
  return zones.map(tz => {
    const [first, last] = [zonedParts(start, tz), zonedParts(end, tz)]
    // A range that ends at midnight ends on the day before.
    const lastDay = zonedParts(new Date(end.getTime() - MINUTE_MS), tz)
    return {
      tz,
      isRef: tz === referenceTz,
      startHour: first.hour,
      startMinute: first.minute,
      endHour: last.hour,
      endMinute: last.minute,
      dayDelta: daysAfter(reference, first),
      endDayDelta: daysAfter(reference, lastDay),
      weekday: first.weekday,
      endWeekday: lastDay.weekday,
    }
  })
}

const daysAfter = (reference: ZonedParts, other: ZonedParts): number => {
  const [from, to] = [reference, other].map(({ year, month, day }) => Date.UTC(year, month - 1, day))
  return Math.round(((to ?? 0) - (from ?? 0)) / DAY_MS)
}
