// What other features need to show an event and open its action card. It works without the calendar's code, and before
// the calendar has been opened.

import type { CalendarAttachPayload } from '#renderer/core/ports/calendar-attachment.ts'
import type { QorcalAction, QorcalActionName } from '#shared/agent/calendar-action-file.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import { useCalendarZone } from './calendar-zone.ts'
import { type ForwardOpening, openAddGuests, openForward } from './editor/forward-routes.ts'
import { calendarEventToQorcal, seedForDuplicate } from './editor/seeds.ts'
import { buildAttachCalendarPayload } from './event/agent-attachment.ts'
import { defaultColorFor } from './event/default-colour.ts'
import { type EventPermissions, resolveEventPermissions } from './event/event-permissions.ts'
import { useCalendarForwardInPlace } from './event/forward-in-place.ts'

export type { ForwardOpening }

export const useEventOpenings = () => {
  const zone = useCalendarZone()
  const { enabled } = useCalendarForwardInPlace()
  const options = () => ({ inPlaceEnabled: enabled.value, tz: zone.read() })

  return {
    actionOn: (event: CalendarEvent, action: QorcalActionName): QorcalAction =>
      calendarEventToQorcal(event, action, zone.read()),
    duplicate: (event: CalendarEvent): QorcalAction => seedForDuplicate(event, zone.read()),
    /** Opens the card to forward the event. Null where forwarding is not offered. */
    forward: (event: CalendarEvent): ForwardOpening | null => openForward(event, options()),
    addGuests: (event: CalendarEvent): ForwardOpening | null => openAddGuests(event, options()),
    permissionsOf: (event: CalendarEvent): EventPermissions => resolveEventPermissions(event),
    /** The colour in which the calendar draws the event. */
    colourOf: defaultColorFor,
    /** The event as an attachment for the assistant. Null when the assistant cannot reach the event. */
    attachmentOf: (event: CalendarEvent): CalendarAttachPayload | null =>
      buildAttachCalendarPayload(event, []),
  }
}
