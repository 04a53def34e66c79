// Works out the dates of stored events, with the changes to single dates.

import { calendarTimeInstant } from '#shared/calendar/event-time.ts'
import { zonedWallClockISO } from '#shared/calendar/zoned-time.ts'
import type { EventFields, Occurrence, StoredEvent } from './records.ts'
import { startsOf } from './repetition.ts'

const DAY_MS = 86_400_000

export const instantOf = (clockTime: string, timeZone: string): number =>
  Date.parse(calendarTimeInstant(clockTime, timeZone))

export const clockTimeOf = (instant: number, timeZone: string): string =>
  zonedWallClockISO(new Date(instant), timeZone)

/** Returns the start and the end of an event. All-day events are counted in UTC. */
export const spanOf = ({
  start,
  timeZone,
  isAllDay,
  lengthMs,
}: Pick<EventFields, 'start' | 'timeZone' | 'isAllDay' | 'lengthMs'>) => {
  const startMs = instantOf(start, isAllDay ? 'UTC' : timeZone)
  return { startMs, endMs: startMs + lengthMs }
}

/**
 * Whether an event falls into a time window, both ends included. All-day events are taken a day wider on each
 * side, because the window's time zone is not known.
 */
export const touches = (fields: EventFields, fromMs: number, toMs: number): boolean => {
  const { startMs, endMs } = spanOf(fields)
  const widerMs = fields.isAllDay ? DAY_MS : 0
  return startMs <= toMs + widerMs && endMs >= fromMs - widerMs
}

/** Returns a single event, or a series as a whole, as an occurrence. */
export const wholeEvent = (event: StoredEvent): Occurrence => ({
  ...event,
  event,
  etag: `"${event.revision}"`,
})

const occurrenceAt = (event: StoredEvent, originalStart: string): Occurrence | undefined => {
  const exception = event.exceptions[originalStart]
  if (exception === null) return undefined
  return {
    ...event,
    start: originalStart,
    ...exception,
    id: `${event.id}_${originalStart.replace(/\D/g, '')}`,
    event,
    originalStart,
    etag: `"${event.revision}.${exception?.revision ?? 0}"`,
  }
}

export const occurrencesWithin = (event: StoredEvent, fromMs: number, toMs: number): Occurrence[] => {
  if (!event.rule) return touches(event, fromMs, toMs) ? [wholeEvent(event)] : []
  const found: Occurrence[] = []
  for (const start of startsOf(event.rule, event.start)) {
    const roughMs = Date.parse(`${start}Z`)
    if (roughMs > toMs + DAY_MS) break
    if (roughMs + event.lengthMs < fromMs - DAY_MS || event.exceptions[start] !== undefined) continue
    const occurrence = occurrenceAt(event, start)
    if (occurrence && touches(occurrence, fromMs, toMs)) found.push(occurrence)
  }
  // A date can have been moved into the window from far outside.
  const changed = Object.keys(event.exceptions).flatMap(start => occurrenceAt(event, start) ?? [])
  return [...found, ...changed.filter(occurrence => touches(occurrence, fromMs, toMs))]
}

/** Returns the id of the date that begins at this instant. Messages name a date by its instant. */
export const dateIdAt = ({ id, isAllDay, timeZone }: StoredEvent, instant: number): string =>
  `${id}_${clockTimeOf(instant, isAllDay ? 'UTC' : timeZone).replace(/\D/g, '')}`

/** Finds one date of a series by the digits at the end of its id. */
export const findOccurrence = (event: StoredEvent, clockDigits: string): Occurrence | undefined => {
  const [date, time] = [clockDigits.slice(0, 8), clockDigits.slice(8)]
  const wanted = `${date.replace(/(....)(..)(..)/, '$1-$2-$3')}T${time.replace(/(..)(..)(..)/, '$1:$2:$3')}`
  return countDatesBefore(event, wanted) === undefined ? undefined : occurrenceAt(event, wanted)
}

/** Lists the dates of a series that were changed individually. */
export const changedDatesOf = (event: StoredEvent): Occurrence[] =>
  Object.keys(event.exceptions).flatMap(start => findOccurrence(event, start.replace(/\D/g, '')) ?? [])

/**
 * Counts the dates that the rule gives before this one. Undefined when the series does not have this date.
 */
export const countDatesBefore = (
  { rule, start, exceptions }: StoredEvent,
  wanted: string,
): number | undefined => {
  if (!rule) return undefined
  const isAdded = exceptions[wanted]?.isAdded === true
  let dates = 0
  for (const date of startsOf(rule, start)) {
    if (date === wanted) return dates
    if (date > wanted) break
    dates++
  }
  return isAdded ? dates : undefined
}
