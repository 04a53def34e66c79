// What other features ask of the calendar. The calendar's own code loads with the first request.

import type { Pinia } from 'pinia'
import { callMain } from '#renderer/core/bridge.ts'
import type { CalendarEntryPort } from '#renderer/core/ports/calendar-entry-port.ts'
import { useBookingLink } from './booking-link.ts'

/**
 * The Pinia instance is handed to each store explicitly, so these functions also work when called
 * outside a component.
 */
export const createCalendarEntryPort = (pinia: Pinia): CalendarEntryPort => ({
  requestEventFocus(focus) {
    // Nobody waits for the import, so the caller goes on before the store has received the focus.
    void import('./store/use-calendar.ts').then(({ useCalendar }) =>
      useCalendar(pinia).requestEventFocus(focus),
    )
  },
  requestBookingSettings: (tab, eventTypeId) =>
    useBookingLink(pinia).requestBookingSettings(tab, eventTypeId),
  async readStartTime(eventId, platform) {
    const event = { eventId, platform, reportFailure: true }
    const answer = await callMain(main => main.calendar?.getEvent(event))
    if (!answer.success) throw new Error(answer.error.message)
    // A successful answer without an event gives an empty text; only a failed request throws.
    return answer.data?.startTime ?? ''
  },
})
