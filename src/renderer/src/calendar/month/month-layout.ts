// The layout of the month: six weeks of days, and in each week the events as bands over their days. Ordinals are days
// counted from 1 January 1970.

import { clamp } from '@vueuse/core'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import { dayFrom, firstDayOfWeek } from '../days.ts'
import { eventDaySpan } from '../event/day-span.ts'
import { givenColorOf } from '../event/default-colour.ts'
import { _civilOrdinal, compareTitles } from '../grid/segments.ts'
import type { WeekStart } from '../store/settings.ts'

export type MonthGridCell = Readonly<{
  year: number
  /** 1 to 12. */
  month: number
  day: number
  ordinal: number
  /** The day belongs to the month before or after. */
  muted: boolean
}>

export type MonthBand = Readonly<{
  ev: CalendarEvent
  /** Columns of the week, 0 to 6. The band includes `endCol`. */
  startCol: number
  endCol: number
  /** 0 is the top lane. */
  lane: number
  continuesBefore: boolean
  continuesAfter: boolean
}>

export type MonthWeekLayout = Readonly<{
  weekIndex: number
  laneCount: number
  bands: readonly MonthBand[]
  /** The number of hidden bands on each day. */
  overflowByColumn: readonly number[]
}>

export const DAYS_IN_WEEK = 7
export const MONTH_GRID_WEEKS = 6
export const MONTH_GRID_DAYS = MONTH_GRID_WEEKS * DAYS_IN_WEEK

// Heights in pixels: the row of weekdays and, in each week, the row of dates, a lane, and the row below the lanes.
export const HEADER_H = 28
export const DATE_ROW_H = 28
export const BAND_H = 20
export const MORE_ROW_H = 20
const MAX_LANES = 8

/** 0 is Sunday. */
export const weekdayOfColumn = (column: number, weekStart: WeekStart): number =>
  (weekStart + column) % DAYS_IN_WEEK

export const isWeekendColumn = (column: number, weekStart: WeekStart): boolean =>
  [0, 6].includes(weekdayOfColumn(column, weekStart))

/** `viewDate` is any time of the month in the computer's own zone. */
export const buildMonthGrid = (viewDate: Date, weekStart: WeekStart = 0): readonly MonthGridCell[] => {
  const viewMonth = viewDate.getMonth() + 1
  const firstOfMonth = dayFrom(viewDate.getFullYear(), viewMonth, 1)
  const start = Temporal.PlainDate.from(firstDayOfWeek(firstOfMonth, weekStart))
  return Array.from({ length: MONTH_GRID_DAYS }, (_, index) => {
    const { year, month, day } = start.add({ days: index })
    return { year, month, day, ordinal: _civilOrdinal(year, month, day), muted: month !== viewMonth }
  })
}

/** Places all events in lanes, however many lanes that takes. */
export const buildMonthBandLayout = (
  events: readonly CalendarEvent[],
  gridStartOrdinal: number,
  weekCount: number,
  timezone: string,
): readonly MonthWeekLayout[] => {
  const spans = events.flatMap(ev => {
    const span = eventDaySpan(ev, timezone)
    return span ? { ev, first: span.start - gridStartOrdinal, last: span.end - gridStartOrdinal } : []
  })
  return Array.from({ length: weekCount }, (_, weekIndex) => {
    const firstDay = weekIndex * DAYS_IN_WEEK
    const lastDay = firstDay + DAYS_IN_WEEK - 1
    const bands = spans
      .filter(({ first, last }) => first <= lastDay && last >= firstDay)
      .map(({ ev, first, last }) => ({
        ev,
        startCol: Math.max(first, firstDay) - firstDay,
        endCol: Math.min(last, lastDay) - firstDay,
        continuesBefore: first < firstDay,
        continuesAfter: last > lastDay,
      }))
      .sort(compareBands)
    return { weekIndex, ...assignLanes(bands), overflowByColumn: Array<number>(DAYS_IN_WEEK).fill(0) }
  })
}

type UnplacedBand = Omit<MonthBand, 'lane'>

const { compare } = new Intl.Collator()

/** Of bands that begin on the same day, the longest comes first. */
const compareBands = (one: UnplacedBand, other: UnplacedBand): number =>
  one.startCol - other.startCol ||
  other.endCol - one.endCol ||
  compare(one.ev.startTime, other.ev.startTime) ||
  compareTitles(one.ev, other.ev)

/** Puts each band into the first lane that is free on all its days. */
const assignLanes = (bands: readonly UnplacedBand[]): Pick<MonthWeekLayout, 'bands' | 'laneCount'> => {
  const lastColumns: number[] = []
  const placed = bands.map(band => {
    const free = lastColumns.findIndex(last => last < band.startCol)
    const lane = free < 0 ? lastColumns.length : free
    lastColumns[lane] = band.endCol
    return { ...band, lane }
  })
  return { bands: placed, laneCount: lastColumns.length }
}

/** How many lanes fit into each week when the month has this height. */
export const countFittingLanes = (monthHeight: number): number => {
  const weekHeight = Math.max(0, (monthHeight - HEADER_H) / MONTH_GRID_WEEKS)
  return clamp(Math.floor((weekHeight - DATE_ROW_H - MORE_ROW_H) / BAND_H), 1, MAX_LANES)
}

/** Keeps the bands of the first lanes, and counts the others for each day. */
export const capMonthWeek = (week: MonthWeekLayout, maxLanes: number): MonthWeekLayout => {
  const bands = week.bands.filter(({ lane }) => lane < maxLanes)
  const hidden = week.bands.filter(({ lane }) => lane >= maxLanes)
  return {
    ...week,
    bands,
    laneCount: Math.max(0, ...bands.map(({ lane }) => lane + 1)),
    overflowByColumn: week.overflowByColumn.map(
      (_, column) => hidden.filter(({ startCol, endCol }) => startCol <= column && column <= endCol).length,
    ),
  }
}

/** The colour of an event in the month. Without a given colour, it depends on the account. */
export const monthAccentFor = (
  event: Pick<CalendarEvent, 'providerEventColor' | 'color' | 'accountId'>,
): string => {
  const given = givenColorOf(event)
  if (given) return given
  const account = event.accountId?.toLowerCase() ?? ''
  if (account.startsWith('gmail-')) return '#3b82f6'
  return account.startsWith('outlook-') ? '#7c5bea' : '#10b981'
}
