import { type ComputedRef, computed } from 'vue'

/** Whether the user is offered the agenda. Today everybody is. */
export const useCalendarAgendaFeature = (): Readonly<{
  enabled: ComputedRef<boolean>
  loaded: ComputedRef<boolean>
}> => ({ enabled: computed(() => true), loaded: computed(() => true) })
