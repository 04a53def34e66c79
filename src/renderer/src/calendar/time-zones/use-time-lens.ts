// The "time lens" shows the time in every pinned zone: at the pointer, or for the range that is being dragged.

import { clamp } from '@vueuse/core'
import { computed, shallowRef, watch } from 'vue'
import { zonedDecimalHour } from '#shared/calendar/zoned-time.ts'
import { hourToPx, pxToMinutes } from '../grid/geometry.ts'
import type { GridDay } from '../grid/segments.ts'
import { useCalendar } from '../store/use-calendar.ts'
import { zoneCity } from '../zone-names.ts'
import {
  CARD_WIDTH,
  type CardPosition,
  lensCardHeight,
  lensCardPosition,
  RANGE_CARD_WIDTH,
} from './lens-card.ts'
import { buildLensRangeRowSpecs, buildLensRowSpecs } from './lens-rows.ts'
import { flagFor } from './time-zone-catalog.ts'
import { WEEKDAY_KEYS } from './zone-hours.ts'

const SNAP_MIN = 15

export type TimeLens = ReturnType<typeof useTimeLens>

export type LensRow = Readonly<{
  tz: string
  isRef: boolean
  flag: string
  city: string
  hour: number
  minute: number
  dayDelta: number
  weekdayKey: string
  /** Set only for a range. */
  end?: Readonly<{ hour: number; minute: number; dayDelta: number; weekdayKey: string }>
}>

export type LensDisplay = Readonly<{
  lineTop: number
  /** Distances from the left and the right edge of the grid. One of them is null. */
  cardLeft: number | null
  cardRight: number | null
  cardTop: number
  range: boolean
  /** In at least one zone it is another day. */
  dayBadges: boolean
  rows: readonly LensRow[]
}>

/** The position of the lens, and the height of an hour for which it was calculated. */
type Place = Readonly<{ lineTop: number; card: CardPosition; hourHeight: number }>
type Point = Place & Readonly<{ day: GridDay; minute: number }>
type Range = Place & Readonly<{ start: Date; end: Date }>

/** The lens shows nothing while only one zone is pinned. */
export const useTimeLens = (hourHeight: () => number) => {
  const calendar = useCalendar()
  const point = shallowRef<Point | null>(null)
  const range = shallowRef<Range | null>(null)

  const isActive = computed(() => calendar.pinnedTimezones.length > 1)
  watch(
    [
      () => calendar.pinnedTimezones,
      () => calendar.weekDays,
      () => calendar.hoursVisible,
      () => calendar.gridHourRange,
    ],
    () => {
      point.value = null
      range.value = null
    },
  )

  /** Places the card beside the column with this left edge. */
  const placeCard = (
    grid: Element,
    colLeft: number,
    colWidth: number,
    lineTop: number,
    cardWidth: number,
  ) => {
    const box = grid.getBoundingClientRect()
    // The grid is taller than its visible part.
    const view = grid.parentElement?.getBoundingClientRect() ?? box
    const hiddenAbove = Math.max(0, view.top - box.top)
    const card = lensCardPosition({
      gridWidth: box.width,
      gridHeight: Math.min(box.bottom, view.bottom) - box.top - hiddenAbove,
      colLeft,
      colRight: colLeft + colWidth,
      lineTop: lineTop - hiddenAbove,
      cardWidth,
      cardHeight: lensCardHeight(calendar.pinnedTimezones.length),
    })
    return { lineTop, card: { ...card, top: card.top + hiddenAbove }, hourHeight: hourHeight() }
  }

  const chromeOf = (tz: string) => ({ flag: flagFor(tz), city: zoneCity(tz) })

  const pointRows = ({ day, minute }: Point): readonly LensRow[] =>
    buildLensRowSpecs(day.date, minute, calendar.referenceTz, calendar.pinnedTimezones).map(
      ({ weekday, ...row }) => ({ ...row, ...chromeOf(row.tz), weekdayKey: WEEKDAY_KEYS[weekday] ?? '' }),
    )

  const rangeRows = ({ start, end }: Range): readonly LensRow[] =>
    buildLensRangeRowSpecs(start, end, calendar.referenceTz, calendar.pinnedTimezones).map(row => ({
      tz: row.tz,
      isRef: row.isRef,
      ...chromeOf(row.tz),
      hour: row.startHour,
      minute: row.startMinute,
      dayDelta: row.dayDelta,
      weekdayKey: WEEKDAY_KEYS[row.weekday] ?? '',
      end: {
        hour: row.endHour,
        minute: row.endMinute,
        dayDelta: row.endDayDelta,
        weekdayKey: WEEKDAY_KEYS[row.endWeekday] ?? '',
      },
    }))

  const display = computed((): LensDisplay | null => {
    const shown = range.value ?? point.value
    // After the height of the hours has changed, the card would stand beside another time.
    if (!isActive.value || !shown || shown.hourHeight !== hourHeight()) return null
    const rows = 'end' in shown ? rangeRows(shown) : pointRows(shown)
    return {
      lineTop: shown.lineTop,
      cardLeft: shown.card.left,
      cardRight: shown.card.right,
      cardTop: shown.card.top,
      range: 'end' in shown,
      dayBadges: rows.some(({ dayDelta, end }) => dayDelta !== 0 || (end?.dayDelta ?? 0) !== 0),
      rows,
    }
  })

  return {
    display,

    /** `currentTarget` must be a day's column, whose parent is the grid. */
    onPointerMove({ currentTarget: column, clientY }: PointerEvent, day: GridDay): void {
      const grid = column instanceof Element && column.parentElement
      if (!isActive.value || range.value || !grid) return
      const hours = calendar.gridHourRange
      const columnBox = column.getBoundingClientRect()
      const pointed = pxToMinutes(clientY - columnBox.top, hours, hourHeight())
      // Rounded down, like a click there.
      const minute = Math.floor(pointed / SNAP_MIN) * SNAP_MIN
      if (display.value && point.value?.day.index === day.index && point.value.minute === minute) return
      const colLeft = columnBox.left - grid.getBoundingClientRect().left
      const lineTop = hourToPx(minute / 60, hours, hourHeight())
      point.value = { day, minute, ...placeCard(grid, colLeft, columnBox.width, lineTop, CARD_WIDTH) }
    },
    onPointerLeave(): void {
      point.value = null
    },

    /** `shiftPx` is how far the range has been dragged sideways from its column. */
    setRange(column: Element, start: Date, end: Date, shiftPx = 0): void {
      const grid = column.parentElement
      if (!isActive.value || !grid) return
      const gridLeft = grid.getBoundingClientRect().left
      const leftEdges = [...grid.querySelectorAll('[data-column-key]')].map(
        day => day.getBoundingClientRect().left,
      )
      const { left, width } = column.getBoundingClientRect()
      const colLeft = clamp(left + shiftPx, Math.min(...leftEdges), Math.max(...leftEdges)) - gridLeft
      const startHour = zonedDecimalHour(start, calendar.referenceTz)
      const lineTop = hourToPx(startHour, calendar.gridHourRange, hourHeight())
      range.value = { start, end, ...placeCard(grid, colLeft, width, lineTop, RANGE_CARD_WIDTH) }
    },
    clearRange(): void {
      range.value = null
    },
  }
}
