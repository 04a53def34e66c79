// Remembers what the application has confirmed about the calendars, date by date.

import type { AttendeeResponse, CalendarEvent } from '#shared/types/calendar-event.ts'
import { createSubject } from '../desks.ts'
import { type Answer, afterChange, certainly, type Possible } from '../possible.ts'

/** The state of one date of an event. Events never move to another day, so the day identifies the date. */
export type DateState = Readonly<{
  isThere: boolean
  hour: number
  location: string
  /** The user's answer to an invitation. Null for the user's own event. */
  response: AttendeeResponse | null
}>

export type PlannedEvent = Readonly<{
  title: string
  kind: 'alone' | 'series' | 'invitation'
  platform: 'google' | 'outlook'
  /** The dates of the event by day, such as "2027-01-04". */
  dates: Map<string, Possible<DateState>>
  /** A repeated request with the same draft id must not create a second event. */
  draftId: string
}> & {
  /** Whether it is unknown if the event was created. */
  isUnsure: boolean
}

const DAY_MS = 86_400_000
const DAYS_AHEAD = 14
const FIRST_HOUR = 6
const HOURS = 14
export const WEEKS = 4
/** The compared lists begin and end at midnight, so that none does so within an event. */
const today = new Date().toISOString().slice(0, 10)
export const dayAfter = (day: string, days: number): string =>
  new Date(Date.parse(day) + days * DAY_MS).toISOString().slice(0, 10)
export const WINDOW = {
  start: `${dayAfter(today, -1)}T00:00:00.000Z`,
  end: `${dayAfter(today, DAYS_AHEAD + 7 * WEEKS)}T00:00:00.000Z`,
  timezone: 'UTC',
}

export const dayOf = ({ startTime }: Pick<CalendarEvent, 'startTime'>): string =>
  new Date(startTime).toISOString().slice(0, 10)

export class Agenda {
  readonly events = new Map<string, PlannedEvent>()

  plan(event: Pick<PlannedEvent, 'kind' | 'platform'>, below: (limit: number) => number) {
    const first = dayAfter(today, 1 + below(DAYS_AHEAD))
    const days = Array.from({ length: event.kind === 'series' ? WEEKS : 1 }, (_, week) =>
      dayAfter(first, 7 * week),
    )
    const state: DateState = {
      isThere: true,
      hour: FIRST_HOUR + below(HOURS),
      location: 'room 0',
      response: event.kind === 'invitation' ? 'needsAction' : null,
    }
    const planned: PlannedEvent = {
      ...event,
      title: createSubject(event.kind === 'alone' ? 'event' : event.kind),
      dates: new Map(days.map(day => [day, certainly(state)])),
      draftId: crypto.randomUUID(),
      isUnsure: false,
    }
    this.events.set(planned.title, planned)
    return { planned, first, state }
  }

  recordChange(
    { dates }: PlannedEvent,
    days: readonly string[],
    change: Partial<DateState>,
    answer: Answer,
  ): void {
    for (const day of days) {
      const possible = dates.get(day)
      if (possible) dates.set(day, afterChange(possible, change, answer))
    }
  }
}

export const randomHour = (below: (limit: number) => number): number => FIRST_HOUR + below(HOURS)

/** Returns the start and the end of an event that lasts an hour. */
export const timesAt = (day: string, hour: number) => {
  const clock = (at: number) => `${day}T${String(at).padStart(2, '0')}:00:00`
  return { startTime: clock(hour), endTime: clock(hour + 1), timezone: 'UTC' }
}
