// The days of the small month in the sidebar, as dates at midnight in UTC: only "today" depends on a time zone.

import type { WeekStart } from '../store/settings.ts'

const CELLS = 42

export type MiniMonthCell = Readonly<{
  /** Identifies the cell. */
  iso: string
  year: number
  /** 1 to 12. */
  month: number
  day: number
  /** The day belongs to the month before or after. */
  muted: boolean
  today: boolean
  /** The week view shows this day. */
  inRange: boolean
  rangeStart: boolean
  rangeEnd: boolean
}>

type MonthInView = Readonly<{
  /** The month in view, in the date's local fields. */
  viewDate: Date
  weekStart: WeekStart
  /** A day such as "2024-09-08". */
  today: string
  /** The days of the week view. Empty in the other views. */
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

/** The index of the cell that a key moves to, which may not exist. Undefined for other keys. */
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
