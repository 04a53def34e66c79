// The views that the user can choose. One day, three days and a week are all the same grid.

import type { CalendarSettings, CalendarViewMode, DaysShown } from '../store/settings.ts'

export type CalendarViewOption = 'day' | '3day' | 'workweek' | 'week' | 'month' | 'agenda'

type ViewOption = Readonly<{
  value: CalendarViewOption
  labelKey: string
  viewMode: CalendarViewMode
  daysShown?: DaysShown
  /** Absent where the user's setting stays as it is. */
  hideWeekends?: boolean
}>

export const VIEW_OPTIONS: readonly ViewOption[] = [
  { value: 'day', labelKey: 'calendar.viewDay', viewMode: 'week', daysShown: 1 },
  { value: '3day', labelKey: 'calendar.daysShown.many', viewMode: 'week', daysShown: 3 },
  {
    value: 'workweek',
    labelKey: 'calendar.viewWorkWeek',
    viewMode: 'week',
    daysShown: 7,
    hideWeekends: true,
  },
  { value: 'week', labelKey: 'calendar.viewWeek', viewMode: 'week', daysShown: 7, hideWeekends: false },
  { value: 'month', labelKey: 'calendar.viewMonth', viewMode: 'month' },
  { value: 'agenda', labelKey: 'calendar.viewAgenda', viewMode: 'agenda' },
]

export const calendarViewOption = ({
  viewMode,
  daysShown,
  hideWeekends,
}: Pick<CalendarSettings, 'viewMode' | 'daysShown' | 'hideWeekends'>): CalendarViewOption => {
  if (viewMode !== 'week') return viewMode
  if (daysShown === 7) return hideWeekends ? 'workweek' : 'week'
  return daysShown === 1 ? 'day' : '3day'
}
