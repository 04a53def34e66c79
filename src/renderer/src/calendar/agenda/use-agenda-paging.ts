// Loads the next days of the agenda when the user reaches its end or asks for them.

import { useTimeoutFn } from '@vueuse/core'
import { computed, ref, watch } from 'vue'
import { calendarTelemetry } from '#renderer/core/telemetry/calendar-telemetry.ts'
import { dayOf, daysBetween } from '../days.ts'
import { useCalendar } from '../store/use-calendar.ts'

/** After this time the user can ask again, even if the server has not answered. */
const LONGEST_BUSY_MS = 4000

export type AgendaFooterState = 'retry' | 'loading' | 'end' | 'idle'

/** `isEndInView` tells whether the last day is visible. */
export const useAgendaPaging = (isEndInView: () => boolean) => {
  const calendar = useCalendar()
  const busy = useTimeoutFn(() => {}, LONGEST_BUSY_MS, { immediate: false })
  /** The last requested page has not arrived yet. */
  const isPageAwaited = ref(false)
  const isLoading = computed(() => !calendar.isViewLoaded || calendar.isLoading || calendar.isRefreshing)

  watch(isLoading, loading => {
    if (loading || !isPageAwaited.value) return
    isPageAwaited.value = false
    busy.stop()
  })

  const requestExtend = (): void => {
    const daysBefore = calendar.agendaDaysLoaded
    if (busy.isPending.value || !calendar.extendAgenda()) return
    isPageAwaited.value = true
    busy.start()
    const today = daysBetween(calendar.agendaFirstDay, dayOf(new Date(calendar.now), calendar.referenceTz))
    calendarTelemetry.agendaScrolled({
      daysLoaded: calendar.agendaDaysLoaded,
      crossedToday: daysBefore <= today && today < calendar.agendaDaysLoaded,
    })
  }

  watch(
    () => isEndInView() && !isLoading.value && !busy.isPending.value && calendar.errorMessage === null,
    isWanted => {
      if (isWanted) requestExtend()
    },
    { flush: 'post' },
  )

  return {
    isBusy: busy.isPending,
    isPageAwaited,
    requestExtend,
    footer: computed((): AgendaFooterState => {
      if (busy.isPending.value || isPageAwaited.value) return 'loading'
      if (!calendar.agendaCanExtend) return 'end'
      // After an error no more pages load automatically, but the user can continue with what the device has.
      return calendar.errorMessage === null ? 'idle' : 'retry'
    }),
  }
}
