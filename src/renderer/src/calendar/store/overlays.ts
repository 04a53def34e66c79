// What is shown over the user's own events: colleagues' calendars and public holidays, unless the user has switched
// them off.

import { computed } from 'vue'
import { calendarEventKey } from '#shared/calendar/event-identity.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import { isCalendarCollabVisible } from '../collaboration-gate.ts'
import type { colleagues } from './colleagues.ts'
import type { CalendarContext } from './context.ts'
import type { holidays } from './holidays.ts'
import type { EventLoad } from './state.ts'

/**
 * How long the events of colleagues are good for. There can be hundreds of colleagues, each with a request of their
 * own.
 */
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
    /** Reads the visible colleagues' events and holidays for the visible dates. */
    refreshOverlays(): void {
      if (!internal.isStarted || !isCalendarCollabVisible()) return
      refreshColleagues()
      refreshHolidays()
    },

    /** Reads what could not be read without a network. */
    loadMissingOverlays(): void {
      if (!isCalendarCollabVisible()) return
      const read = state.colleagueOverlays.filter(({ visible, isLoading }) => visible && !isLoading)
      if (read.some(({ events }) => events.length === 0)) refreshColleagues()
      // Around New Year, only one of the two years may be missing. A year that has been read costs no further request.
      refreshHolidays()
    },

    /** Reads colleagues' events again after a while, since no push announces their changes. */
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

    /** The `calendarEventKey` of each event of a previewed colleague. */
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
