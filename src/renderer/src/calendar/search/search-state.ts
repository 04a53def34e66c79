// The state of the search for events: the chosen calendars, the results, and the result that was opened last.

import { computed, proxyRefs, ref } from 'vue'
import { callMain } from '#renderer/core/bridge.ts'
import { calendarTelemetry } from '#renderer/core/telemetry/calendar-telemetry.ts'
import { calendarPrefKey } from '#shared/calendar/event-identity.ts'
import type { SearchCalendar } from '../store/search-calendars.ts'
import type { useCalendar } from '../store/use-calendar.ts'
import { useCalendarSearch } from './use-calendar-search.ts'

export type CalendarSearchState = ReturnType<typeof createCalendarSearchState>

/** The search ends with the effect scope in which it is created. */
export const createCalendarSearchState = (
  calendar: Pick<ReturnType<typeof useCalendar>, 'searchCalendars' | 'referenceTz' | 'eventChanges'>,
) => {
  const storedExclusions = ref<readonly string[]>([])
  const eligible = computed(() => calendar.searchCalendars)

  /** The calendars that the user has excluded and that still exist. At least one calendar is always searched. */
  const exclusions = computed((): readonly string[] => {
    const keys = eligible.value.map(calendarScopeKey)
    const excluded = storedExclusions.value.filter(key => keys.includes(key))
    return excluded.length < keys.length ? excluded : []
  })
  const isSelected = (entry: SearchCalendar): boolean => !exclusions.value.includes(calendarScopeKey(entry))
  const selected = computed(() => eligible.value.filter(isSelected))
  const lastOpenedKey = ref('')

  const search = useCalendarSearch({
    timezone: () => calendar.referenceTz,
    scopes: () =>
      selected.value.map(({ accountId, id, isPrimary, platform }) => ({
        accountId,
        calendarId: id,
        isPrimary,
        platform,
      })),
    eventChanges: () => calendar.eventChanges,
    search: params => callMain(main => main.calendar?.searchEvents(params)),
    searchLocal: params => callMain(main => main.calendar?.searchEventsLocal(params)),
    track: (name, report) =>
      calendarTelemetry.searchEvent(name, { ...report, scope_narrowed: exclusions.value.length > 0 }),
  })

  return proxyRefs({
    ...search,
    eligible,
    selected,
    isSelected,
    /** Includes or excludes a calendar. The last one cannot be excluded. */
    toggle(entry: SearchCalendar): void {
      const key = calendarScopeKey(entry)
      if (!isSelected(entry)) storedExclusions.value = exclusions.value.filter(excluded => excluded !== key)
      else if (selected.value.length > 1) storedExclusions.value = [...exclusions.value, key]
    },
    lastOpenedKey,
    markOpened(key: string): void {
      lastOpenedKey.value = key
    },
  })
}

const calendarScopeKey = ({ accountId, id }: SearchCalendar): string => calendarPrefKey(accountId, id)
