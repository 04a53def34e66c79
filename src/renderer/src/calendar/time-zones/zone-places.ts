// Where the pinned time zones show beside the calendar's own one: in a planner above the days, or as further columns of
// hours.

import { clamp } from '@vueuse/core'
import type { GridDay } from '../grid/segments.ts'
import type { useCalendar } from '../store/use-calendar.ts'

type Calendar = ReturnType<typeof useCalendar>

const hasSeveral = ({ pinnedTimezones }: Pick<Calendar, 'pinnedTimezones'>): boolean =>
  pinnedTimezones.length > 1

export const isPlannerShown = (calendar: Pick<Calendar, 'pinnedTimezones' | 'timezoneLayout'>): boolean =>
  calendar.timezoneLayout === 'planner' && hasSeveral(calendar)

/** Those with hours of their own beside the grid, from the outside in. The zone of the calendar is none of them. */
export const gutterZones = ({
  pinnedTimezones,
  referenceTz,
  timezoneLayout,
}: Pick<Calendar, 'pinnedTimezones' | 'referenceTz' | 'timezoneLayout'>): readonly string[] =>
  timezoneLayout === 'gutter' ? pinnedTimezones.filter(zone => zone !== referenceTz) : []

/** The day whose hours the planner and the columns show: the chosen one, or the nearest that is on screen. */
export const plannerDay = ({
  visibleWeekDays,
  visibleDayOffset,
  plannerDateOffset,
}: Pick<Calendar, 'visibleWeekDays' | 'visibleDayOffset' | 'plannerDateOffset'>): GridDay | undefined =>
  visibleWeekDays[clamp(plannerDateOffset - visibleDayOffset, 0, visibleWeekDays.length - 1)]
