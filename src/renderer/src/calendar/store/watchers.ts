// Moving through time loads what is now in view. A sign-out moves to today too, but loads nothing: `fetchEvents` waits
// for the next user.

import { watch } from 'vue'
import type { CalendarContext } from './context.ts'

export const watchView = ({ settings, state, internal, actions }: CalendarContext<'refresh'>): void => {
  const refresh = (): void => void actions.refresh()

  watch(
    () => state.rangeFirstDay,
    () => {
      if (!internal.keepPlannerSelection) state.plannerSelection = null
      internal.keepPlannerSelection = false
      refresh()
    },
  )
  watch(
    () => state.monthFirstDay,
    () => {
      if (settings.viewMode === 'month') refresh()
    },
  )
  watch(
    () => [state.agendaFirstDay, state.agendaDaysLoaded],
    () => {
      if (settings.viewMode === 'agenda') refresh()
    },
  )
  watch(() => [settings.referenceTz, settings.weekStart], refresh)
}
