// The preference "split by person", which shows the days of colleagues beside the user's own, and whether it applies
// now. The device keeps it.

import { whenever } from '@vueuse/core'
import { type ComputedRef, computed, type DeepReadonly, type Ref, readonly, ref } from 'vue'
import { track } from '#renderer/core/telemetry/use-tracking.ts'
import { isCalendarCollabVisible } from './collaboration-gate.ts'
import { personColumns, type SplitStatus, splitByPersonStatus } from './grid/person-columns.ts'
import type { ColleagueOverlay } from './store/state.ts'
import type { useCalendar } from './store/use-calendar.ts'
import { readStoredValue, storeValue } from './stored-values.ts'
import { type CalendarViewOption, calendarViewOption } from './toolbar/view-options.ts'

const STORED_NAME = 'splitByPerson'

const splitByPerson = ref(readStoredValue(STORED_NAME) === 1)

/** Saves the preference. The source "auto_cap" means that there are too many people for it. */
const setSplitByPerson = (next: boolean, source: 'settings' | 'auto_cap', view: CalendarViewOption): void => {
  if (next === splitByPerson.value) return
  splitByPerson.value = next
  storeValue(STORED_NAME, next)
  track('cal_split_by_person_toggled', { enabled: next, source, view })
}

export const useSplitByPerson = (): Readonly<{
  splitByPerson: DeepReadonly<Ref<boolean>>
  setSplitByPerson: typeof setSplitByPerson
}> => ({ splitByPerson: readonly(splitByPerson), setSplitByPerson })

type Calendar = Pick<
  ReturnType<typeof useCalendar>,
  'viewMode' | 'daysShown' | 'hideWeekends' | 'colleagueOverlays'
>

/**
 * Tells whether the days are split by person now. Switches the preference off once more saved colleagues are shown
 * than fit; previewed ones only suspend it.
 */
export const useSplitByPersonStatus = (
  calendar: Calendar,
): Readonly<{
  view: ComputedRef<CalendarViewOption>
  /** Number of people shown, including the user. */
  people: ComputedRef<number>
  status: ComputedRef<SplitStatus>
}> => {
  const view = computed(() => calendarViewOption(calendar))
  const countWith = (overlays: readonly ColleagueOverlay[]): number =>
    isCalendarCollabVisible() ? personColumns(overlays).length : 1
  const people = computed(() => countWith(calendar.colleagueOverlays))
  const saved = computed(() => countWith(calendar.colleagueOverlays.filter(({ preview }) => !preview)))
  const status = computed(() =>
    splitByPersonStatus(splitByPerson.value, view.value, saved.value, people.value - saved.value),
  )
  whenever(
    () => status.value === 'blocked' && splitByPerson.value,
    () => setSplitByPerson(false, 'auto_cap', view.value),
    { immediate: true },
  )
  return { view, people, status }
}

/** The switch in the settings is locked while too many people are shown. */
export const splitToggleDisabled = (status: SplitStatus): boolean =>
  status === 'blocked' || status === 'crowded'

export const splitToggleShownOn = (isWanted: boolean, status: SplitStatus): boolean =>
  isWanted && !splitToggleDisabled(status)
