// What the day grid draws: its hours, and the segments of the events in them.

import { computed } from 'vue'
import { track } from '#renderer/core/telemetry/use-tracking.ts'
import { clampHoursVisible, gridHourRange } from '../grid/geometry.ts'
import { buildAllDayEventSegments, buildTimedEventSegments } from '../grid/segments.ts'
import type { CalendarContext } from './context.ts'
import type { eventWindow } from './event-window.ts'
import type { range } from './range.ts'

export const gridMembers = ({ settings, actions }: CalendarContext<typeof eventWindow | typeof range>) => {
  const allDayEventSegments = computed(() =>
    buildAllDayEventSegments(actions.visibleEvents.value, actions.visibleWeekDays.value),
  )

  return {
    gridHourRange: computed(() =>
      gridHourRange(settings.collapseOffHours, settings.workHours.start, settings.workHours.end),
    ),

    /** Keyed by the index of the day in the range. */
    timedEventSegmentsByDay: computed(() =>
      Map.groupBy(
        buildTimedEventSegments(actions.visibleEvents.value, actions.weekDays.value, settings.referenceTz),
        ({ dayIndex }) => dayIndex,
      ),
    ),

    /** Their days are counted from the first visible one. */
    allDayEventSegments,
    allDayRowCount: computed(() => Math.max(0, ...allDayEventSegments.value.map(({ row }) => row + 1))),

    setHoursVisible(hours: number, source: 'gesture' | 'settings'): void {
      const hoursVisible = clampHoursVisible(hours)
      if (hoursVisible === settings.hoursVisible) return
      settings.hoursVisible = hoursVisible
      track('cal_hours_visible_changed', { hours: hoursVisible, source })
    },
  }
}
