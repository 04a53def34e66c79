// Steps through time in each of the three views. Whoever goes from one view to another stays on the same day.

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

  /** The first day of the agenda, if that was today at the time and has passed since. */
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
  // The application runs for weeks: whoever has left the calendar on today takes it for today in the morning.
  watch(
    [() => dayOf(new Date(window.now), settings.referenceTz), () => settings.referenceTz],
    ([day, zone], [dayBefore, zoneBefore]) => {
      if (zone !== zoneBefore) return
      if (state.agendaFirstDay === dayBefore) formerToday = dayBefore
      if (isInView(dayBefore) && !isInView(day)) show(day)
      // The chosen day is the one that shows when the user goes from the week to a single day.
      else if (state.plannerDateOffset === actions.columnOfDay(dayBefore) && actions.columnOfDay(day) >= 0)
        actions.movePlannerTo(day)
    },
  )

  /** Today if the view shows it, else the day with which the view begins. */
  const dayToShowIn = (next: CalendarViewMode): string => {
    const { rangeFirstDay, monthFirstDay, agendaFirstDay } = state
    if (settings.viewMode === 'agenda') return agendaFirstDay === formerToday ? today() : agendaFirstDay
    if (settings.viewMode === 'month')
      return firstOfMonth(today()) === monthFirstDay ? today() : monthFirstDay
    if (actions.columnOfDay(today()) >= 0) return today()
    // A week can lie in two months. The one from which the user has come is the one to go back to.
    return next === 'month' ? monthFirstDay : rangeFirstDay
  }

  const stepRange = (direction: 1 | -1): void =>
    actions.moveRangeTo(addDays(state.rangeFirstDay, direction * settings.daysShown))

  return {
    /**
     * A date of the computer's own zone, for its year and month only. It lies in the middle of the month, so that it
     * stays in there when the computer travels.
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

    /** In each of these, `month` is 1 to 12. */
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
