// Meetings that were declined during an out-of-office block. The day grid shows them inside the block.

import { sameCalendarEvent } from '#shared/calendar/event-identity.ts'
import { calendarTimeMs } from '#shared/calendar/event-time.ts'
import type { CalendarEvent, DeclinedMeeting } from '#shared/types/calendar-event.ts'

export type DeclinedCell = Readonly<{
  key: string
  meeting: DeclinedMeeting
  block: CalendarEvent
  /** The part of the meeting that lies in the block, in epoch milliseconds. */
  startMs: number
  endMs: number
}>

export const declinedCellsForBlock = (
  block: CalendarEvent,
  meetings: readonly DeclinedMeeting[],
  timezone: string,
): readonly DeclinedCell[] => {
  const blockSpan = readSpan(block.startTime, block.endTime, timezone)
  if (!blockSpan) return []
  return meetings.flatMap(meeting => {
    const span = meeting.isAllDay ? null : readSpan(meeting.start, meeting.end, timezone)
    if (!span) return []
    const [startMs, endMs] = [Math.max(span[0], blockSpan[0]), Math.min(span[1], blockSpan[1])]
    const key = `declined:${block.accountId ?? ''}:${block.id}:${meeting.id}`
    return endMs > startMs ? [{ key, meeting, block, startMs, endMs }] : []
  })
}

/** A read-only event that draws the declined meeting. */
export const declinedMeetingAsEvent = ({ meeting, block, startMs, endMs }: DeclinedCell): CalendarEvent => ({
  id: meeting.id,
  source: block.source,
  accountId: block.accountId,
  accountEmail: block.accountEmail,
  color: block.color,
  calendarId: meeting.calendarId || block.calendarId,
  title: meeting.title,
  startTime: new Date(startMs).toISOString(),
  endTime: new Date(endMs).toISOString(),
  allDay: false,
  kind: 'meeting',
  myResponseStatus: 'declined',
  organizerName: meeting.organizerName ?? undefined,
  organizerEmail: meeting.organizerEmail ?? undefined,
  outOfOffice: null,
  recurring: false,
  recurrenceRule: null,
  isColleagueEvent: false,
  readOnly: true,
})

/**
 * The event to open for a declined meeting. Null when the answer can no longer be changed. `events` are the loaded
 * ones; `primaryCalendarId` belongs to the block's account.
 */
export const declinedMeetingDetailsEvent = (
  cell: DeclinedCell,
  events: readonly CalendarEvent[],
  primaryCalendarId?: string,
): CalendarEvent | null => {
  const { meeting, block } = cell
  if (!meeting.canChangeResponse) return null
  const { source, accountId } = block
  const loaded = events.find(event => {
    const calendarId = meeting.calendarId || event.calendarId
    return sameCalendarEvent(event, { id: meeting.id, source, accountId, calendarId }, primaryCalendarId)
  })
  return (
    loaded ?? {
      ...declinedMeetingAsEvent(cell),
      startTime: meeting.start,
      endTime: meeting.end,
      readOnly: false,
      isOrganizer: false,
      capabilities: { role: 'invitee', canRsvp: true },
    }
  )
}

/** Start and end in epoch milliseconds. Null unless the end is later than the start. */
const readSpan = (start: string, end: string, timezone: string): readonly [number, number] | null => {
  const [startMs, endMs] = [calendarTimeMs(start, timezone), calendarTimeMs(end, timezone)]
  return startMs !== null && endMs !== null && endMs > startMs ? [startMs, endMs] : null
}
