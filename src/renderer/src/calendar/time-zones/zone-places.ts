// Decides where the other pinned time zones are shown: in the planner above the days, or as columns beside the hours.

import { clamp } from '@vueuse/core'
import type { GridDay } from '../grid/segments.ts'
import type { useCalendar } from '../store/use-calendar.ts'

type Calendar = ReturnType<typeof useCalendar>

const hasSeveral = ({ pinnedTimezones }: Pick<Calendar, 'pinnedTimezones'>): boolean =>
  pinnedTimezones.length > 1

export const isPlannerShown = (calendar: Pick<Calendar, 'pinnedTimezones' | 'timezoneLayout'>): boolean =>
  calendar.timezoneLayout === 'planner' && hasSeveral(calendar)

/** The zones with their own column beside the grid, from the outside in, without the reference zone. */
export const gutterZones = ({
  pinnedTimezones,
  referenceTz,
  timezoneLayout,
}: Pick<Calendar, 'pinnedTimezones' | 'referenceTz' | 'timezoneLayout'>): readonly string[] =>
  timezoneLayout === 'gutter' ? pinnedTimezones.filter(zone => zone !== referenceTz) : []

/** The day that the planner and the columns show: the selected one, or the nearest visible one. */
export const plannerDay = ({
  visibleWeekDays,
  visibleDayOffset,
  plannerDateOffset,
}: Pick<Calendar, 'visibleWeekDays' | 'visibleDayOffset' | 'plannerDateOffset'>): GridDay | undefined =>
  visibleWeekDays[clamp(plannerDateOffset - visibleDayOffset, 0, visibleWeekDays.length - 1)]
