// The calendars that a search for events covers.

import { computed } from 'vue'
import type { CalendarEntry } from '#shared/types/calendar-accounts.ts'
import type { CalendarContext } from './context.ts'
import type { roster } from './roster.ts'
import { isCalendarShown, isOfSomebodyElse, isOfSubscription } from './visible-events.ts'

/** `accountId` is that of a subscription for the calendars of one. */
export type SearchCalendar = Pick<CalendarEntry, 'accountId' | 'id' | 'isPrimary' | 'platform' | 'name'>

export const searchCalendars = ({ state, actions }: CalendarContext<typeof roster>) => {
  const isSwitchedOn = (calendar: CalendarEntry): boolean =>
    actions.enabledAccountIds.value.has(calendar.accountId) ||
    isOfSomebodyElse(calendar) ||
    isOfSubscription(calendar)

  return {
    /** Those that the user sees, in the order of the list. */
    searchCalendars: computed((): readonly SearchCalendar[] =>
      actions.knownCalendars.value.filter(
        calendar => isSwitchedOn(calendar) && isCalendarShown(calendar, state.calendarVisibility),
      ),
    ),
  }
}
