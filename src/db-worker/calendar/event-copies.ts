// Copies of a meeting. It has the same id in all accounts of the user, and so one row in the cache, which
// holds the copy of each.

import { calendarTimeMs } from '#shared/calendar/event-time.ts'
import { isRecord } from '#shared/outside-values.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import { storedValue } from '../mail-store/core/stored-json.ts'

export type Copies = readonly [CalendarEvent, ...CalendarEvent[]]

export type PayloadRow = Readonly<{ payload: string }>

export const keyOf = (platform: string, id: string): string => `${platform}:${id}`

export const payloadOf = ([event, ...otherCopies]: Copies): string =>
  JSON.stringify(otherCopies.length > 0 ? { ...event, otherCopies } : event)

/** Returns an empty list for a row that cannot be read. */
export const copiesOf = ({ payload }: PayloadRow): readonly CalendarEvent[] => {
  const stored = storedValue(payload)
  if (!isEvent(stored)) return []
  const { otherCopies = [], ...event } = stored as CalendarEvent &
    Readonly<{ otherCopies?: readonly CalendarEvent[] }>
  return [event, ...otherCopies]
}

const isEvent = (value: unknown): boolean =>
  isRecord(value) && typeof value.id === 'string' && typeof value.startTime === 'string'

export const groupCopies = (events: readonly CalendarEvent[]): ReadonlyMap<string, Copies> => {
  const groups = new Map<string, Copies>()
  for (const event of events) {
    const key = keyOf(event.source, event.id)
    groups.set(key, [...(groups.get(key) ?? []), event] as const)
  }
  return groups
}

/**
 * Recognises a copy of an account that was not asked. One at another time than the fresh copies is out of
 * date.
 */
export const isOtherCopyOf = (copies: Copies) => {
  const accountIds = new Set(copies.map(({ accountId }) => accountId))
  const timesOf = ({ startTime, endTime }: CalendarEvent): string =>
    [startTime, endTime].map(time => calendarTimeMs(time, 'UTC')).join()
  return (copy: CalendarEvent): boolean =>
    !accountIds.has(copy.accountId) && timesOf(copy) === timesOf(copies[0])
}
