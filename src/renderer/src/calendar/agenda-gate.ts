import { type ComputedRef, computed } from 'vue'

/** Whether the user is offered the list of days and their events. Nobody is yet. */
export const useCalendarAgendaFeature = (): Readonly<{
  enabled: ComputedRef<boolean>
  loaded: ComputedRef<boolean>
}> => ({ enabled: computed(() => false), loaded: computed(() => true) })
