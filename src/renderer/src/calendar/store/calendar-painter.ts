/*
 * Indexes the coloured calendars of a roster once, so that each event needs only a lookup. The
 * returned function keeps these indexes, so a changed roster needs a new painter.
 */
import { calendarPrefKey, isPrimaryCalendarAlias } from '#shared/calendar/event-identity.ts'
import type { CalendarEntry } from '#shared/types/calendar-accounts.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import { patchRow } from './patch-row.ts'

/** Returns a function that gives an event without a colour of its own the colour of its calendar. */
export const createCalendarPainter = (
  roster: readonly CalendarEntry[],
): ((row: CalendarEvent) => CalendarEvent) => {
  const coloured = roster.filter(({ color }) => color)
  const colours = new Map(coloured.map(({ accountId, id, color }) => [calendarPrefKey(accountId, id), color]))
  const primaryColours = new Map(
    coloured.filter(({ isPrimary }) => isPrimary).map(({ accountId, color }) => [accountId, color]),
  )
  return row => {
    const { accountId, calendarId, providerEventColor } = row
    if (!accountId || providerEventColor) return row
    // A missing or alias calendar id means the account's main calendar. A named calendar without a
    // colour does not fall back to it.
    const color =
      calendarId && !isPrimaryCalendarAlias(calendarId)
        ? colours.get(calendarPrefKey(accountId, calendarId))
        : primaryColours.get(accountId)
    return color ? patchRow(row, { color }) : row
  }
}
