// Loads the next days of the agenda, when the user reaches its end or asks for them.

import { useTimeoutFn } from '@vueuse/core'
import { computed, ref, watch } from 'vue'
import { calendarTelemetry } from '#renderer/core/telemetry/calendar-telemetry.ts'
import { dayOf, daysBetween } from '../days.ts'
import { useCalendar } from '../store/use-calendar.ts'

/** A server that takes longer must not keep the user from asking again. */
const LONGEST_BUSY_MS = 4000

export type AgendaFooterState = 'retry' | 'loading' | 'end' | 'idle'

/** `isEndInView`: the user sees the last day. */
export const useAgendaPaging = (isEndInView: () => boolean) => {
  const calendar = useCalendar()
  const {
    isPending: isBusy,
    start: startBusy,
    stop: endBusy,
  } = useTimeoutFn(() => {}, LONGEST_BUSY_MS, {
    immediate: false,
  })
  /** The last page that was asked for is not there yet. */
  const isPageAwaited = ref(false)
  const hasPageFailed = ref(false)
  const isLoading = computed(() => !calendar.isViewLoaded || calendar.isLoading || calendar.isRefreshing)

  const awaitPage = (): void => {
    hasPageFailed.value = false
    isPageAwaited.value = true
    startBusy()
  }
  watch(isLoading, loading => {
    if (loading || !isPageAwaited.value) return
    isPageAwaited.value = false
    hasPageFailed.value = calendar.errorMessage !== null
    endBusy()
  })

  const requestExtend = (): void => {
    const daysBefore = calendar.agendaDaysLoaded
    if (isBusy.value || !calendar.extendAgenda()) return
    awaitPage()
    const today = daysBetween(calendar.agendaFirstDay, dayOf(new Date(calendar.now), calendar.referenceTz))
    calendarTelemetry.agendaScrolled({
      daysLoaded: calendar.agendaDaysLoaded,
      crossedToday: daysBefore <= today && today < calendar.agendaDaysLoaded,
    })
  }

  watch(
    () => isEndInView() && !isLoading.value && !isBusy.value && calendar.errorMessage === null,
    isWanted => {
      if (isWanted) requestExtend()
    },
    { flush: 'post' },
  )

  return {
    isBusy,
    isPageAwaited,
    requestExtend,
    /** The agenda has these days already, but not their events. */
    retryPage(): void {
      awaitPage()
      void calendar.refresh()
    },
    footer: computed((): AgendaFooterState => {
      if (isBusy.value || isPageAwaited.value) return 'loading'
      // Every later answer brings the page too.
      if (hasPageFailed.value && calendar.errorMessage !== null) return 'retry'
      return calendar.agendaCanExtend ? 'idle' : 'end'
    }),
  }
}
