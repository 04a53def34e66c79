// Changes stored events. A change applies to one date of a series, to this and the later ones, or to all.

import { randomUUID } from 'node:crypto'
import { sameEmail } from '#shared/mail/addresses.ts'
import type { RecurringScope } from '#shared/types/calendar-event.ts'
import type { Calendars } from './calendars.ts'
import { eventIdOf } from './event-ids.ts'
import { clockTimeOf, countDatesBefore, findOccurrence, instantOf, wholeEvent } from './occurrences.ts'
import type { EventFields, Exception, Guest, Occurrence, StoredEvent } from './records.ts'
import { endRuleBefore, moveRule, skipDates } from './repetition.ts'

export type EventChanges = Partial<EventFields> &
  Readonly<{
    calendarId?: string
    /** The rule by which the event repeats. Null turns a series into a single event. */
    rule?: string | null
  }>

/** Removes the guests' proposals of another time, which were about the event's old time. */
export const withoutProposals = (guests: readonly Guest[]): readonly Guest[] =>
  guests.map(({ proposedStart: _, proposedEnd: __, ...guest }) => guest)

export const createUid = (): string => `${randomUUID()}@calendar.example`

/**
 * Changes an event and returns it. When the change covers more than one date, it only affects the guests of
 * `occurrence`. A reminder is private to the user and does not change the `etag`.
 */
export const changeEvent = (
  calendars: Calendars,
  occurrence: Occurrence,
  changes: EventChanges,
  scope: RecurringScope,
): Occurrence => {
  const { event, originalStart } = occurrence
  const isNoted = Object.keys(changes).some(key => key !== 'reminder')
  const steps = isNoted ? 1 : 0
  if (originalStart === undefined || scope === 'all')
    return changeWhole(calendars, occurrence, changes, steps)

  if (scope === 'following') {
    const tail = splitSeries(calendars, event, originalStart)
    if (!tail) return changeWhole(calendars, occurrence, changes, steps)
    const first = findOccurrence(tail, originalStart.replace(/\D/g, ''))
    return changeWhole(
      calendars,
      { ...(first ?? wholeEvent(tail)), guests: occurrence.guests },
      changes,
      steps,
    )
  }

  const { calendarId: _, rule: __, ...own } = changes
  const before = event.exceptions[originalStart]
  const exception = { ...before, ...own, revision: (before?.revision ?? 0) + steps }
  calendars.put({
    ...event,
    sequence: event.sequence + steps,
    exceptions: { ...event.exceptions, [originalStart]: exception },
  })
  return calendars.get(occurrence.id)
}

/** Changes a whole series. All dates move by as much as the one that the user has moved. */
const changeWhole = (
  calendars: Calendars,
  occurrence: Occurrence,
  { rule, ...changes }: EventChanges,
  steps: number,
): Occurrence => {
  const { event, originalStart } = occurrence
  const { timeZone = event.timeZone } = changes
  const inZone = (clockTime: string, from: string, to = event.timeZone): string =>
    from === to ? clockTime : clockTimeOf(instantOf(clockTime, from), to)
  const ownStart = inZone(occurrence.start, occurrence.timeZone)
  const newStart = changes.start && inZone(changes.start, changes.timeZone ?? occurrence.timeZone, timeZone)
  // The shift is computed in clock time, because the difference between two zones is not the same on all
  // dates.
  const shift = Temporal.PlainDateTime.from(ownStart).until(newStart ?? ownStart)
  const move = (clockTime: string, from = event.timeZone): string =>
    String(Temporal.PlainDateTime.from(inZone(clockTime, from)).add(shift))

  const start = move(event.start)
  const newRule = rule === undefined ? event.rule && moveRule(event.rule, event.start, start) : rule
  const changed: StoredEvent = {
    ...event,
    ...changes,
    start,
    rule: newRule ?? undefined,
    revision: event.revision + steps,
    sequence: event.sequence + steps,
    exceptions: {},
  }
  const exceptions = Object.entries(event.exceptions)
    .filter(([date, exception]) => exception?.isAdded || countDatesBefore(changed, move(date)) !== undefined)
    .map(([date, exception]) => [
      move(date),
      exception && {
        ...removeSharedChanges(exception, changes, occurrence.guests),
        ...(exception.start && { start: move(exception.start, exception.timeZone), timeZone }),
      },
    ])
  const stored = { ...changed, exceptions: Object.fromEntries(exceptions) }
  calendars.put(stored)
  const asked = originalStart && findOccurrence(stored, move(originalStart).replace(/\D/g, ''))
  return asked || wholeEvent(stored)
}

/**
 * Removes from a changed date what all dates get now. The date keeps its colour and its own guests with their
 * answers.
 */
const removeSharedChanges = (
  exception: Exception,
  changes: Partial<EventFields>,
  guestsBefore: readonly Guest[],
): Exception => {
  const own = Object.entries(exception).filter(([name]) => name === 'colorId' || !(name in changes))
  const before = changes.start ? exception.guests && withoutProposals(exception.guests) : exception.guests
  const guests = before && changes.guests ? mergeGuests(before, changes.guests, guestsBefore) : before
  return { ...Object.fromEntries(own), ...(guests && { guests }), revision: exception.revision }
}

/**
 * Merges the new guests of a series into a date with guests of its own. Guests who were invited to this date
 * alone stay, and those who were removed from it stay out.
 */
const mergeGuests = (
  own: readonly Guest[],
  shared: readonly Guest[],
  sharedBefore: readonly Guest[],
): readonly Guest[] => {
  const findIn = (guests: readonly Guest[], { address }: Guest) =>
    guests.find(guest => sameEmail(guest.address, address))
  const join = (guest: Guest): readonly Guest[] => {
    const [mine, before] = [findIn(own, guest), findIn(sharedBefore, guest)]
    if (!mine) return before ? [] : [guest]
    const { isOptional = false } = guest
    return [isOptional === (before?.isOptional ?? false) ? mine : { ...mine, isOptional }]
  }
  return [
    ...shared.flatMap(join),
    ...own.filter(guest => !findIn(shared, guest) && !findIn(sharedBefore, guest)),
  ]
}

/** Splits a series so that a new one begins with the given date. Undefined when that is the first date. */
const splitSeries = (
  calendars: Calendars,
  event: StoredEvent,
  originalStart: string,
): StoredEvent | undefined => {
  const dates = countDatesBefore(event, originalStart)
  if (!dates || !event.rule) return undefined
  const uid = createUid()
  const exceptions = Object.entries(event.exceptions)
  const tail: StoredEvent = {
    ...event,
    id: eventIdOf(event.accountId, uid),
    uid,
    start: originalStart,
    rule: skipDates(event.rule, dates),
    exceptions: Object.fromEntries(exceptions.filter(([start]) => start >= originalStart)),
  }
  endSeriesBefore(calendars, event, originalStart)
  calendars.put(tail)
  return tail
}

const endSeriesBefore = (calendars: Calendars, event: StoredEvent, originalStart: string): void => {
  const kept = Object.entries(event.exceptions).filter(([start]) => start < originalStart)
  calendars.put({
    ...event,
    rule: event.rule && endRuleBefore(event.rule, originalStart),
    revision: event.revision + 1,
    sequence: event.sequence + 1,
    exceptions: Object.fromEntries(kept),
  })
}

export const removeDate = (
  calendars: Calendars,
  { event, originalStart }: Occurrence,
  scope: RecurringScope,
): void => {
  const isWhole =
    originalStart === undefined ||
    scope === 'all' ||
    (scope === 'following' && !countDatesBefore(event, originalStart))
  if (isWhole) calendars.remove(event.id)
  else if (scope === 'following') endSeriesBefore(calendars, event, originalStart)
  else
    calendars.put({
      ...event,
      sequence: event.sequence + 1,
      exceptions: { ...event.exceptions, [originalStart]: null },
    })
}
