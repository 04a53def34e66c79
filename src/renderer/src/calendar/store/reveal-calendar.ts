import { isPrimaryCalendarAlias } from '#shared/calendar/event-identity.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import type { CalendarContext } from './context.ts'
import type { roster } from './roster.ts'
import type { sources } from './sources.ts'
import { belongsToSomebodyElse, belongsToSubscription, isCalendarShown } from './visible-events.ts'

export const revealCalendar = ({ state, actions }: CalendarContext<typeof roster | typeof sources>) => ({
  /**
   * Shows the calendar of an event that was just created or that a reminder opens: in a hidden calendar, the event
   * would seem lost.
   */
  showCalendarOf({ accountId = '', calendarId = '' }: CalendarEvent): void {
    const isInMainCalendar = !calendarId || isPrimaryCalendarAlias(calendarId)
    const calendar = actions.knownCalendars.value.find(
      entry =>
        entry.accountId === accountId && (isInMainCalendar ? entry.isPrimary : entry.id === calendarId),
    )
    if (state.disabledAccountIds.has(accountId) && !(calendar && belongsToSomebodyElse(calendar)))
      actions.setAccountEnabled(accountId, true)
    if (!calendar || isCalendarShown(calendar, state.calendarVisibility)) return
    // If the server refuses, the calendar stays hidden, and its row in the sidebar says so.
    if (belongsToSubscription(calendar))
      void actions.setCalendarSourceEnabled(accountId, calendar.id, true).catch(() => undefined)
    else actions.toggleCalendar(calendar)
  },
})
