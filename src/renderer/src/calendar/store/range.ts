// The days of the week view: one, three or a whole week. One of them is the day of the time-zone planner.

import { computed } from 'vue'
import { track } from '#renderer/core/telemetry/use-tracking.ts'
import { zonedDecimalHour } from '#shared/calendar/zoned-time.ts'
import {
  addDays,
  dayOf,
  dayStart,
  daysBetween,
  firstDayOfRange,
  firstOfMonth,
  nearestShownColumn,
  shownColumns,
} from '../days.ts'
import type { GridDay } from '../grid/segments.ts'
import type { CalendarContext } from './context.ts'
import type { DaysShown, WeekStart } from './settings.ts'

export const range = ({ settings, state, window }: CalendarContext) => {
  /** The days of the range, one for each column, hidden weekends included. */
  const weekDays = computed((): readonly GridDay[] =>
    Array.from({ length: settings.daysShown }, (_, index) =>
      gridDay(index, addDays(state.rangeFirstDay, index), settings.referenceTz),
    ),
  )

  /** The column of a day, or -1 outside the range. */
  const columnOfDay = (day: string): number => {
    const column = daysBetween(state.rangeFirstDay, day)
    return 0 <= column && column < settings.daysShown ? column : -1
  }

  const visibleDayOffset = computed(() => shownColumns(settings).first)
  const visibleDayCount = computed(() => shownColumns(settings).count)

  /** Moves the range so that it contains the day. */
  const moveRangeTo = (day: string): void => {
    const firstDay = firstDayOfRange(day, settings)
    if (firstDay !== state.rangeFirstDay) state.plannerSelection = null
    state.rangeFirstDay = firstDay
    // The month of the given day, not of the range's first day: a week that begins in August may have been opened for
    // 1 September.
    state.monthFirstDay = firstOfMonth(day)
  }

  const plannerDay = (): string => addDays(state.rangeFirstDay, state.plannerDateOffset)

  /** Moves the planner to the day, or to the nearest visible column. */
  const movePlannerTo = (day: string): void => {
    state.plannerDateOffset = nearestShownColumn(columnOfDay(day), settings)
  }

  /**
   * Changes the length or the first weekday of the range. The planner keeps its day; the selection stays if its day is
   * still in the range.
   */
  const reshapeRange = (shape: Readonly<{ daysShown: DaysShown } | { weekStart: WeekStart }>): void => {
    const { plannerSelection } = state
    const selectedDay = addDays(state.rangeFirstDay, plannerSelection?.day ?? 0)
    const day = plannerDay()
    Object.assign(settings, shape)
    state.rangeFirstDay = firstDayOfRange(day, settings)
    // The other views have their own month in view, and the week view follows it when it opens.
    if (settings.viewMode === 'week') state.monthFirstDay = firstOfMonth(day)
    movePlannerTo(day)
    const column = columnOfDay(selectedDay)
    state.plannerSelection = plannerSelection && column >= 0 ? { ...plannerSelection, day: column } : null
  }

  return {
    weekDays,
    columnOfDay,
    visibleDayOffset,
    visibleDayCount,
    /** `weekDays` without hidden weekends. */
    visibleWeekDays: computed(() =>
      weekDays.value.slice(visibleDayOffset.value, visibleDayOffset.value + visibleDayCount.value),
    ),
    dayIndexOfVisibleColumn: (column: number): number => column + visibleDayOffset.value,
    /** The column of today, or -1. */
    todayIndex: computed(() => columnOfDay(dayOf(new Date(window.now), settings.referenceTz))),
    nowHour: computed(() => zonedDecimalHour(new Date(window.now), settings.referenceTz)),
    moveRangeTo,
    movePlannerTo,

    setDaysShown(daysShown: DaysShown): void {
      if (daysShown === settings.daysShown) return
      reshapeRange({ daysShown })
      track('cal_days_shown_changed', { days: daysShown })
    },

    setWeekStart(weekStart: WeekStart): void {
      if (settings.daysShown === 7) reshapeRange({ weekStart })
      else settings.weekStart = weekStart
    },

    setHideWeekends(isHidden: boolean): void {
      settings.hideWeekends = isHidden
      movePlannerTo(plannerDay())
    },
  }
}

const gridDay = (index: number, day: string, zone: string): GridDay => {
  const date = Temporal.PlainDate.from(day)
  const { year, month, day: dayNum } = date
  // The key is one of "calendar.daySun" to "calendar.daySat".
  const labelKey = `calendar.day${date.toLocaleString('en-US', { weekday: 'short' })}`
  return { index, date: dayStart(day, zone), year, month, dayNum, labelKey }
}
