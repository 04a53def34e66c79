// The user's out-of-office blocks in the day grid: bands behind the events, with the meetings that were declined
// during them.

import { calendarEventKey, sameCalendarEvent } from '#shared/calendar/event-identity.ts'
import type { CalendarEvent, DeclinedMeeting } from '#shared/types/calendar-event.ts'
import {
  type DeclinedCell,
  declinedCellsForBlock,
  declinedMeetingAsEvent,
} from '../event/declined-meetings.ts'
import { clipSegment, type HourRange } from '../grid/geometry.ts'
import { buildTimedEventSegments, type GridDay, type TimedEventSegment } from '../grid/segments.ts'

/** The part of a block that lies on one day. */
export type OooPiece = Readonly<{
  key: string
  ev: CalendarEvent
  /** Hours from the first visible hour. */
  from: number
  span: number
  clippedStart: boolean
}>

/** Keyed by the block's `calendarEventKey`. */
export type DeclinedByBlock = ReadonlyMap<string, readonly DeclinedMeeting[]>

/**
 * Whether an event is drawn as a band. An all-day absence is a bar above the hours, where there is no room for
 * meetings.
 */
export const isOooBlock = ({ eventType, allDay, isColleagueEvent }: CalendarEvent): boolean =>
  eventType === 'out_of_office' && !allDay && !isColleagueEvent

/** Changes when the block changes or declines another meeting. */
export const fingerprint = ({ etag, startTime, endTime, outOfOffice }: CalendarEvent): string =>
  JSON.stringify([etag, startTime, endTime, outOfOffice?.declinedCount])

/** The pieces of all blocks on one day. */
export const oooPieces = (segments: readonly TimedEventSegment[], range: HourRange): readonly OooPiece[] =>
  segments.flatMap(({ key, ev, startHour, endHour }) => {
    const clip = isOooBlock(ev) ? clipSegment(startHour, endHour, range) : null
    if (!clip) return []
    const { clippedStart } = clip
    return [
      { key, ev, from: clip.startHour - range.start, span: clip.endHour - clip.startHour, clippedStart },
    ]
  })

/** The part of a declined meeting that lies on one day. */
export type DeclinedSegment = TimedEventSegment & Readonly<{ cell: DeclinedCell }>

/** `events` are the visible ones. A meeting among them was accepted after all, and needs no cell. */
export const declinedSegments = (
  declined: DeclinedByBlock,
  events: readonly CalendarEvent[],
  days: readonly GridDay[],
  timezone: string,
  primaryCalendarIdOf: (accountId: string) => string | undefined,
): readonly DeclinedSegment[] => {
  const isShown = (meeting: CalendarEvent): boolean => {
    const primaryId = primaryCalendarIdOf(meeting.accountId ?? '')
    return events.some(event => sameCalendarEvent(event, meeting, primaryId))
  }
  const cells = new Map(
    events
      .filter(isOooBlock)
      .flatMap(block => declinedCellsForBlock(block, declined.get(calendarEventKey(block)) ?? [], timezone))
      .map(cell => [declinedMeetingAsEvent(cell), cell] as const)
      .filter(([event]) => !isShown(event)),
  )
  return buildTimedEventSegments([...cells.keys()], days, timezone).flatMap(segment => {
    const cell = cells.get(segment.ev)
    return cell ? { ...segment, key: `declined:${segment.key}`, cell } : []
  })
}
