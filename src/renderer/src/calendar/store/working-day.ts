import { computed } from 'vue'
import { track } from '#renderer/core/telemetry/use-tracking.ts'
import type { CalendarContext } from './context.ts'
import { isWorkDay } from './settings.ts'

/** The working hours, which the grid and the planner highlight and can show alone. */
export const workingDay = ({ settings }: Pick<CalendarContext, 'settings'>) => ({
  workHoursStart: computed(() => settings.workHours.start),
  workHoursEnd: computed(() => settings.workHours.end),

  /** Sets the working hours. Ignores values that make no working day. */
  setWorkHours(start: number, end: number): void {
    const { workHours } = settings
    if (!isWorkDay({ start, end }) || (start === workHours.start && end === workHours.end)) return
    settings.workHours = { start, end }
    track('cal_workhours_changed', { start_hour: start, end_hour: end })
  },

  setCollapseOffHours(collapsed: boolean, source: 'settings' | 'focus'): void {
    if (collapsed === settings.collapseOffHours) return
    settings.collapseOffHours = collapsed
    const { start, end } = settings.workHours
    track('cal_offhours_collapse_toggled', { collapsed, source, work_start: start, work_end: end })
  },
})
