// What lies over the user's own events: colleagues' calendars and public holidays, while the user wants to see them.

import { computed } from 'vue'
import { calendarEventKey } from '#shared/calendar/event-identity.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import { isCalendarCollabVisible } from '../collaboration-gate.ts'
import type { CalendarContext } from './context.ts'

export const overlays = ({
  state,
  window,
  internal,
  actions,
}: CalendarContext<'fetchColleagueEvents' | 'fetchHolidayEvents'>) => ({
  refreshOverlays(): void {
    if (!internal.isStarted || !isCalendarCollabVisible()) return
    for (const { email, visible } of state.colleagueOverlays)
      if (visible) void actions.fetchColleagueEvents(email)
    for (const { countryCode, visible } of window.holidayOverlays)
      if (visible) void actions.fetchHolidayEvents(countryCode)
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
})
