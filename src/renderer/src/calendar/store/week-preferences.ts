// The settings for how weeks are shown, for screens that need nothing else of the calendar.

import { computed } from 'vue'
import { useCalendar } from './use-calendar.ts'

export const useWeekStart = () => {
  const calendar = useCalendar()
  return { weekStart: computed(() => calendar.weekStart), setWeekStart: calendar.setWeekStart }
}

export const useHideWeekends = () => {
  const calendar = useCalendar()
  return { hideWeekends: computed(() => calendar.hideWeekends), setHideWeekends: calendar.setHideWeekends }
}
