// The days of the small month, as dates at midnight in UTC: only what counts as today depends on a time zone.

import type { WeekStart } from '../store/settings.ts'

const CELLS = 42

export type MiniMonthCell = Readonly<{
  /** Tells the cells apart. */
  iso: string
  year: number
  /** 1 to 12. */
  month: number
  day: number
  /** Of the month before or after. */
  muted: boolean
  today: boolean
  /** The week view shows it. */
  inRange: boolean
  rangeStart: boolean
  rangeEnd: boolean
}>

type MonthInView = Readonly<{
  /** Its local fields name the month. */
  viewDate: Date
  weekStart: WeekStart
  /** Such as "2024-09-08". */
  today: string
  /** The days of the week view; none in any other view. */
  rangeDays: readonly string[]
}>

export const createMiniMonth = ({
  viewDate,
  weekStart,
  today,
  rangeDays,
}: MonthInView): readonly MiniMonthCell[] => {
  const [year, month] = [viewDate.getFullYear(), viewDate.getMonth()]
  const offset = (new Date(Date.UTC(year, month, 1)).getUTCDay() - weekStart + 7) % 7
  return Array.from({ length: CELLS }, (_, index) => {
    const date = new Date(Date.UTC(year, month, 1 - offset + index))
    const iso = date.toISOString()
    const day = iso.slice(0, 10)
    return {
      iso,
      year: date.getUTCFullYear(),
      month: date.getUTCMonth() + 1,
      day: date.getUTCDate(),
      muted: date.getUTCMonth() !== month,
      today: day === today,
      inRange: rangeDays.includes(day),
      rangeStart: day === rangeDays[0],
      rangeEnd: day === rangeDays.at(-1),
    }
  })
}

/** The cell to which a key leads, also one that does not exist. Undefined for a key that leads nowhere. */
export const miniMonthTarget = (index: number, key: string, inlineDirection: number): number | undefined => {
  const row = index - (index % 7)
  const targets: Readonly<Record<string, number>> = {
    ArrowLeft: index - inlineDirection,
    ArrowRight: index + inlineDirection,
    ArrowUp: index - 7,
    ArrowDown: index + 7,
    Home: row,
    End: row + 6,
  }
  return targets[key]
}
