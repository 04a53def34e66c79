// Compares what the application has confirmed about the calendars with the server, and the device's list with
// both.

import { isDeepStrictEqual } from 'node:util'
import { ownGuest } from '#local-backend/calendar/event-record.ts'
import { occurrencesWithin } from '#local-backend/calendar/occurrences.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import { dataOf } from '#tests/support/data-of.ts'
import { isOfScenario } from '../desks.ts'
import { certainly, findWrong, type Possible } from '../possible.ts'
import { type DateState, dayOf, type PlannedEvent, WINDOW } from './agenda.ts'
import type { Planner } from './planner.ts'

/**
 * The etag belongs to a row, so a list must also show the server's version of an event. isThere is
 * left out because a row stands only for a date that exists.
 */
type Row = Readonly<{ id: string; title: string; day: string; etag: string }> & Omit<DateState, 'isThere'>

/** Returns a summary of what was compared, or throws everything that is wrong. */
export const checkCalendar = async (planner: Planner): Promise<string> => {
  const { world, agenda } = planner
  // Titles link the server's events to the agenda, whose map is keyed by title too.
  const rows = Map.groupBy(readServer(planner), ({ title }) => title)
  const faults: string[] = []
  for (const planned of agenda.events.values()) {
    const dates = Map.groupBy(rows.get(planned.title) ?? [], ({ day }) => day)
    const unplanned = [...dates.keys()].filter(day => !planned.dates.has(day))
    if (unplanned.length > 0) faults.push(`"${planned.title}" stands at ${unplanned.join(' and ')}`)
    for (const [day, possible] of planned.dates) {
      const found = dates.get(day) ?? []
      for (const fault of compareDate(planned, possible, found))
        faults.push(`"${planned.title}" of ${day} ${fault}`)
      // Narrows the record to what the server has, so that the next check starts from one state.
      // If the hours 9 and 14 were possible and the server has 14, only 14 remains.
      planned.dates.set(day, settle(possible, found[0]))
    }
    // A creation that was cut off and left no date on the server did not happen, so its record
    // goes. Otherwise the event counts as created, and planEvent no longer repeats it.
    if (planned.isUnsure && dates.size === 0) agenda.events.delete(planned.title)
    planned.isUnsure = false
  }
  if (faults.length > 0)
    throw new Error(`Confirmed changes of the calendars are lost or wrong:\n${faults.join('\n')}`)

  const expected = sortRows(readServer(planner))
  for (const name of ['listEvents', 'listEventsCached'] as const) {
    const { events } = await dataOf(world.call('calendar', name, WINDOW))
    const shown = sortRows(events.filter(isPlanned).map(readRow))
    if (isDeepStrictEqual(shown, expected)) continue
    // A row that differs in one field, such as hour 9 instead of 10, appears on both sides, once
    // in each form.
    const [missing, extra] = [lacking(expected, shown), lacking(shown, expected)]
    throw new Error(`${name} lacks\n${missing.join('\n')}\nand has\n${extra.join('\n')}`)
  }
  return `${agenda.events.size} events are right on ${expected.length} dates`
}

const compareDate = (
  { isUnsure }: PlannedEvent,
  possible: Possible<DateState>,
  found: readonly Row[],
): readonly string[] => {
  const [row, ...others] = found
  if (others.length > 0) return [`stands there ${found.length} times`]
  // A missing date is right if its creation was cut off, or if a deletion of it was confirmed or
  // cut off.
  if (!row) return isUnsure || possible.isThere.has(false) ? [] : ['is gone']
  const { hour, location, response } = row
  // A row was found, so isThere is true. If the deletion was confirmed, only false is possible,
  // and findWrong reports "isThere is true, not false".
  return findWrong(possible, { isThere: true, hour, location, response })
}

/** Reduces the possible states of a date to the one that the server has. */
const settle = (possible: Possible<DateState>, row: Row | undefined): Possible<DateState> => {
  if (!row) return { ...possible, isThere: new Set([false]) }
  const { hour, location, response } = row
  return certainly({ isThere: true, hour, location, response })
}

const readServer = ({ server: { calendars } }: Planner): readonly Row[] =>
  calendars.events
    .filter(isPlanned)
    .flatMap(event => occurrencesWithin(event, Date.parse(WINDOW.start), Date.parse(WINDOW.end)))
    .map(occurrence => {
      // A start of 2030-01-05T14:00 gives day 2030-01-05 and hour 14. readRow takes the hour in
      // UTC, so the two agree only for starts written in UTC.
      const { id, title, start, location, etag } = occurrence
      const response = ownGuest(calendars, occurrence)?.response ?? null
      return {
        id,
        title,
        day: start.slice(0, 10),
        hour: Number(start.slice(11, 13)),
        location,
        response,
        etag,
      }
    })

const readRow = (event: CalendarEvent): Row => {
  // The defaults match those of readServer, because the strict comparison tells undefined from
  // null and from an empty string.
  const { id, title, startTime, location = '', myResponseStatus = null, isOrganizer, etag = '' } = event
  const hour = new Date(startTime).getUTCHours()
  return {
    id,
    title,
    day: dayOf(event),
    hour,
    location,
    response: isOrganizer ? null : myResponseStatus,
    etag,
  }
}

const isPlanned = ({ title }: Readonly<{ title: string }>): boolean => isOfScenario({ subject: title })

/**
 * Both sides need the same order, because isDeepStrictEqual compares arrays position by position.
 */
const sortRows = (rows: readonly Row[]): readonly Row[] =>
  rows.toSorted((one, other) => (one.id < other.id ? -1 : 1))

const lacking = (expected: readonly Row[], shown: readonly Row[]): readonly string[] =>
  expected.filter(row => !shown.some(other => isDeepStrictEqual(other, row))).map(row => JSON.stringify(row))
