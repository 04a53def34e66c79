// Keeps the events that providers returned for the user's changes, since their lists can lag behind by seconds.

import { calendarEventKey } from '#shared/calendar/event-identity.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import { useAvailabilityDays } from '../editor/availability/availability-days.ts'
import { mergeConfirmedEvent, showsConfirmedEvent } from './confirmed-event-rules.ts'
import type { CalendarContext } from './context.ts'
import type { pendingChanges } from './pending-changes.ts'

const CONFIRMED_EVENTS_MAX = 50

export const confirmedEvents = (store: CalendarContext<typeof pendingChanges>) => {
  const { state, pending, actions } = store

  return {
    /** Shows the event that a provider returned for a change, if it returned one. */
    mergeMutationEvent(event: CalendarEvent | undefined): void {
      useAvailabilityDays().forgetDays()
      state.eventChanges++
      if (!event?.id) return
      const key = calendarEventKey(event)
      const confirmed = new Map(pending.confirmedEvents)
      const [oldest] = confirmed.keys()
      if (oldest !== undefined && confirmed.size >= CONFIRMED_EVENTS_MAX && !confirmed.has(key))
        confirmed.delete(oldest)
      pending.confirmedEvents = confirmed.set(key, { event, storedAt: Date.now() })
      // The confirmed event already includes an accepted move, unless it has been moved again since.
      if (pending.times.get(key)?.isAccepted)
        pending.times = new Map([...pending.times].filter(([moved]) => moved !== key))

      const index = state.events.findIndex(row => calendarEventKey(row) === key)
      const row = state.events[index]
      if (!row) return
      const merged = mergeConfirmedEvent(row, event, state.outlookCategories)
      state.events = actions.applyPendingEventPatches(state.events.with(index, merged))
    },

    /** Returns an event from elsewhere, such as a search result, as the views would show it. */
    resolveMutationEvent(row: CalendarEvent): CalendarEvent {
      const confirmed = pending.confirmedEvents.get(calendarEventKey(row))
      if (!confirmed || showsConfirmedEvent(row, confirmed.event)) return row
      const merged = mergeConfirmedEvent(row, confirmed.event, state.outlookCategories)
      return actions.applyPendingEventPatches([merged])[0] ?? row
    },
  }
}
