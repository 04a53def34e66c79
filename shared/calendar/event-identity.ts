// Enough of an event to tell it from others. The device's cache needs only source and id; the UI also asks
// in whose calendar it is.

import type { CalendarEvent, CalendarSource } from '#shared/types/calendar-event.ts'
import { firstOfEach } from '../first-of-each.ts'
import { sameEmail } from '../mail/addresses.ts'

type EventRef = Pick<CalendarEvent, 'id' | 'source' | 'accountId' | 'calendarId'>

/** The providers' names for an account's main calendar when they do not give its id. */
const PRIMARY_ALIASES: Readonly<Partial<Record<CalendarSource, string>>> = {
  google: 'primary',
  outlook: 'outlook_primary',
}

export const primaryCalendarAlias = (source: CalendarSource): string | undefined => PRIMARY_ALIASES[source]

export const isPrimaryCalendarAlias = (calendarId: string): boolean =>
  Object.values(PRIMARY_ALIASES).includes(calendarId)

export const calendarEventKey = ({ source, accountId = '', calendarId = '', id }: EventRef): string =>
  JSON.stringify([source, accountId, calendarId, id])

/** Google gives a meeting the same id in all calendars that the user sees, and a list shows it once. */
export const dedupeEventsBySourceId = <Event extends Readonly<{ source: string; id: string }>>(
  events: readonly Event[],
): Event[] => firstOfEach(events, ({ source, id }) => `${source}\0${id}`)

/** Keeps one copy for each calendar: that of a colleague can be hidden, or say that they have declined. */
export const dedupeEventCopies = (events: readonly CalendarEvent[]): CalendarEvent[] =>
  firstOfEach(events, calendarEventKey)

/**
 * Sorts the copies of a meeting: first the one in the user's main calendar, which Google names by their
 * address. The copy in a colleague's calendar has neither the user's answer nor their rights, and changing
 * it would change the colleague's.
 */
export const byOwnCopyFirst = (one: CalendarEvent, other: CalendarEvent): number =>
  distanceOf(one) - distanceOf(other)

const distanceOf = ({ calendarId, accountEmail, readOnly }: CalendarEvent): number => {
  if (!calendarId || isPrimaryCalendarAlias(calendarId) || sameEmail(calendarId, accountEmail)) return 0
  return readOnly ? 2 : 1
}

/** Returns the key under which the user's choices for a calendar are stored. */
export const calendarPrefKey = (accountId: string, calendarId: string): string =>
  JSON.stringify([accountId, calendarId])

/**
 * Compares two events, also when one of them names the main calendar by its alias. `primaryCalendarId` is
 * that calendar's real id.
 */
export const sameCalendarEvent = (
  candidate: EventRef,
  expected: EventRef,
  primaryCalendarId?: string,
): boolean => {
  if (
    candidate.id !== expected.id ||
    candidate.source !== expected.source ||
    candidate.accountId !== expected.accountId
  )
    return false
  if (candidate.calendarId === expected.calendarId) return true
  const alias = primaryCalendarAlias(expected.source)
  if (!alias || !primaryCalendarId) return false
  return candidate.calendarId === alias
    ? expected.calendarId === primaryCalendarId
    : expected.calendarId === alias && candidate.calendarId === primaryCalendarId
}
