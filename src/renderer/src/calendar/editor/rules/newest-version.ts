// Repeats a change that was refused only because the event has a newer version. Every guest's answer creates one, so
// the change still applies if the event's content is what the user has seen.

import type { QorcalAction } from '#shared/agent/calendar-action-file.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import { useEventNotices } from '../../event/event-notices.ts'
import { isConflict } from '../confirm-errors.ts'
import { isRecurrenceChanged } from '../confirm-request.ts'
import { normalizeAttendeeEmail } from '../guests.ts'
import { hasSameDescription } from '../host/event-fingerprints.ts'
import { calendarEventToQorcal } from '../seeds.ts'
import type { Card } from './card-mode.ts'
import { readEvent } from './event-details.ts'

type VersionedRequest = Readonly<{ eventId?: string | null | undefined; etag?: string | null | undefined }>

/** Calls `send` again with the newest `etag` if the first request was refused for an outdated one. */
export const retryWithNewestVersion = async <Data, Sent extends VersionedRequest>(
  card: Card,
  request: Sent,
  send: (request: Sent) => Promise<IpcResult<Data>>,
): Promise<IpcResult<Data>> => {
  const isSameUser = useEventNotices().fence()
  const answer = await send(request)
  const { eventId, etag } = request
  if (!eventId || !etag || !isConflict(answer)) return answer
  const { calendarId } = card.state.action ?? {}
  const now = await readEvent(card, { eventId, refreshProvider: true, ...(calendarId && { calendarId }) })
  const isNewer = now?.etag && now.etag !== etag && matchesSeenContent(card, now)
  return isNewer && isSameUser() ? send({ ...request, etag: now.etag }) : answer
}

const matchesSeenContent = ({ state }: Card, now: CalendarEvent): boolean => {
  const { action, namedEvent } = state
  // The newest version may have another recurrence rule, which lists of events do not contain.
  if (!action || isRecurrenceChanged(state)) return false
  const zone = action.timeZone ?? undefined
  const seen = namedEvent ? calendarEventToQorcal(namedEvent, action.action, zone) : action
  const content = contentOf(calendarEventToQorcal(now, action.action, zone))
  return content === contentOf(seen) && hasSameDescription(now, seen)
}

const contentOf = (action: QorcalAction): string => {
  const { summary, startTime, endTime, allDay, location, onlineMeeting } = action
  const guests = [action.attendees, action.optionalAttendees ?? []].map(people =>
    people.map(normalizeAttendeeEmail).sort(),
  )
  return JSON.stringify([summary, startTime, endTime, allDay, location, onlineMeeting, guests])
}
