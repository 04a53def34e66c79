// The calendars in which a search looks for events.

import { computed } from 'vue'
import type { CalendarEntry } from '#shared/types/calendar-accounts.ts'
import type { CalendarContext } from './context.ts'
import type { roster } from './roster.ts'
import { belongsToSomebodyElse, belongsToSubscription, isCalendarShown } from './visible-events.ts'

/** For a calendar of a subscription, `accountId` is the id of the subscription. */
export type SearchCalendar = Pick<CalendarEntry, 'accountId' | 'id' | 'isPrimary' | 'platform' | 'name'>

export const searchCalendars = ({ state, actions }: CalendarContext<typeof roster>) => {
  const isSwitchedOn = (calendar: CalendarEntry): boolean =>
    actions.enabledAccountIds.value.has(calendar.accountId) ||
    belongsToSomebodyElse(calendar) ||
    belongsToSubscription(calendar)

  return {
    /** The visible calendars, in the order of the list. */
    searchCalendars: computed((): readonly SearchCalendar[] =>
      actions.knownCalendars.value.filter(
        calendar => isSwitchedOn(calendar) && isCalendarShown(calendar, state.calendarVisibility),
      ),
    ),
  }
}
