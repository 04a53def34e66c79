// Moves each of the three views through time. Changing the view keeps the day.

import { computed, watch } from 'vue'
import { addDays, addMonths, dayFrom, dayOf, daysBetween, firstOfMonth } from '../days.ts'
import type { CalendarContext } from './context.ts'
import type { range } from './range.ts'
import type { CalendarViewMode } from './settings.ts'
import { AGENDA_PAGE_DAYS } from './state.ts'

export const navigation = ({ settings, state, window, today, actions }: CalendarContext<typeof range>) => {
  const showInWeek = (day: string): void => {
    actions.moveRangeTo(day)
    actions.movePlannerTo(day)
  }

  const showInMonth = (day: string): void => {
    state.monthFirstDay = firstOfMonth(day)
  }

  /** The first day of the agenda, if the agenda was opened on "today" and that day has since passed. */
  let formerToday: string | null = null

  const showInAgenda = (day: string): void => {
    formerToday = null
    state.agendaFirstDay = day
    state.agendaDaysLoaded = AGENDA_PAGE_DAYS
    state.agendaStarts++
    showInMonth(day)
  }

  const show = (day: string): void => {
    if (settings.viewMode === 'week') showInWeek(day)
    else if (settings.viewMode === 'month') showInMonth(day)
    else showInAgenda(day)
  }

  const isInView = (day: string): boolean => {
    if (settings.viewMode === 'week') return actions.columnOfDay(day) >= 0
    if (settings.viewMode === 'month') return firstOfMonth(day) === state.monthFirstDay
    const place = daysBetween(state.agendaFirstDay, day)
    return 0 <= place && place < state.agendaDaysLoaded
  }
  // The application runs for weeks. A view that was left on today must show the new day in the morning.
  watch(
    [() => dayOf(new Date(window.now), settings.referenceTz), () => settings.referenceTz],
    ([day, zone], [dayBefore, zoneBefore]) => {
      if (zone !== zoneBefore) return
      if (state.agendaFirstDay === dayBefore) formerToday = dayBefore
      if (isInView(dayBefore) && !isInView(day)) show(day)
      // The planner's day is the one that shows when the user changes from the week to a single day.
      else if (state.plannerDateOffset === actions.columnOfDay(dayBefore) && actions.columnOfDay(day) >= 0)
        actions.movePlannerTo(day)
    },
  )

  /** The day that the next view starts from: today if it is on screen, else the first day of the current view. */
  const dayToShowIn = (next: CalendarViewMode): string => {
    const { rangeFirstDay, monthFirstDay, agendaFirstDay } = state
    if (settings.viewMode === 'agenda') return agendaFirstDay === formerToday ? today() : agendaFirstDay
    if (settings.viewMode === 'month')
      return firstOfMonth(today()) === monthFirstDay ? today() : monthFirstDay
    if (actions.columnOfDay(today()) >= 0) return today()
    // A week can lie in two months. The month view returns to the month that the user came from.
    return next === 'month' ? monthFirstDay : rangeFirstDay
  }

  const stepRange = (direction: 1 | -1): void =>
    actions.moveRangeTo(addDays(state.rangeFirstDay, direction * settings.daysShown))

  return {
    /**
     * The month in view as a `Date` in the computer's own zone; only its year and month count. It lies in the middle
     * of the month, so that it stays there when the computer travels.
     */
    viewDate: computed(() => {
      const { year, month } = Temporal.PlainDate.from(state.monthFirstDay)
      return new Date(year, month - 1, 15)
    }),

    setViewMode(mode: CalendarViewMode): void {
      if (mode === settings.viewMode) return
      const day = dayToShowIn(mode)
      settings.viewMode = mode
      show(day)
    },

    /** In the functions below, `month` is 1 to 12. */
    goToDay: (year: number, month: number, day: number): void => show(dayFrom(year, month, day)),
    goToWeekOf(year: number, month: number, day: number): void {
      settings.viewMode = 'week'
      showInWeek(dayFrom(year, month, day))
    },

    goToThisWeek: (): void => showInWeek(today()),
    goToPrevWeek: (): void => stepRange(-1),
    goToNextWeek: (): void => stepRange(1),

    goToThisMonth: (): void => showInMonth(today()),
    goToPrevMonth: (): void => showInMonth(addMonths(state.monthFirstDay, -1)),
    goToNextMonth: (): void => showInMonth(addMonths(state.monthFirstDay, 1)),

    showInAgenda,
    goToAgendaToday: (): void => showInAgenda(today()),
    goToPrevAgendaPage: (): void => showInAgenda(addDays(state.agendaFirstDay, -AGENDA_PAGE_DAYS)),
    goToNextAgendaPage: (): void => showInAgenda(addDays(state.agendaFirstDay, AGENDA_PAGE_DAYS)),
  }
}
