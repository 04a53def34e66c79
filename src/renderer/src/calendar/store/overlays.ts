// What lies over the user's own events: colleagues' calendars and public holidays, while the user wants to see them.

import { computed } from 'vue'
import { calendarEventKey } from '#shared/calendar/event-identity.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import { isCalendarCollabVisible } from '../collaboration-gate.ts'
import type { colleagues } from './colleagues.ts'
import type { CalendarContext } from './context.ts'
import type { holidays } from './holidays.ts'
import type { EventLoad } from './state.ts'

/** There can be hundreds of them, each with a request of its own. */
const COLLEAGUES_LAST_MS = 3 * 60_000

export const overlays = ({
  state,
  window,
  internal,
  actions,
}: CalendarContext<typeof colleagues | typeof holidays>) => {
  const refreshColleagues = (load?: EventLoad): void => {
    internal.colleaguesReadAt = Date.now()
    for (const { email, visible } of state.colleagueOverlays)
      if (visible) void actions.fetchColleagueEvents(email, load)
  }
  const refreshHolidays = (): void => {
    for (const { countryCode, visible } of window.holidayOverlays)
      if (visible) void actions.fetchHolidayEvents(countryCode)
  }

  return {
    /** Of colleagues and holidays that show, for the visible window. */
    refreshOverlays(): void {
      if (!internal.isStarted || !isCalendarCollabVisible()) return
      refreshColleagues()
      refreshHolidays()
    },

    /** What could not be read without a network. */
    loadMissingOverlays(): void {
      if (!isCalendarCollabVisible()) return
      const read = state.colleagueOverlays.filter(({ visible, isLoading }) => visible && !isLoading)
      if (read.some(({ events }) => events.length === 0)) refreshColleagues()
      // Of the two years around New Year only one may be missing. A year that was read costs no further request.
      refreshHolidays()
    },

    /** No push tells of a change in a colleague's calendar. */
    refreshOldColleagues(): void {
      if (!isCalendarCollabVisible() || Date.now() - internal.colleaguesReadAt < COLLEAGUES_LAST_MS) return
      refreshColleagues({ quiet: true })
    },

    overlayEvents: computed((): readonly CalendarEvent[] =>
      isCalendarCollabVisible()
        ? [...state.colleagueOverlays, ...window.holidayOverlays]
            .filter(({ visible }) => visible)
            .flatMap(({ events }) => events)
        : [],
    ),

    /** By `calendarEventKey`. */
    previewColleagueEventKeys: computed(
      (): ReadonlySet<string> =>
        new Set(
          state.colleagueOverlays
            .filter(({ preview }) => preview)
            .flatMap(({ events }) => events.map(calendarEventKey)),
        ),
    ),
  }
}
