// Splits events into the pieces that a calendar draws day by day. Day numbers are counted from 1 January 1970.

import { calendarTimeMs } from '#shared/calendar/event-time.ts'
import { zonedDecimalHour } from '#shared/calendar/zoned-time.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import { addDays, dayFrom, dayStart } from '../days.ts'

/** A day column of the calendar. */
export type GridDay = Readonly<{
  /** Its index in the loaded range. */
  index: number
  /** The instant at which the day begins in the reference zone. */
  date: Date
  year: number
  /** 1 to 12. */
  month: number
  dayNum: number
  /** Key of the message with the weekday's name. */
  labelKey: string
}>

type CivilDay = Pick<GridDay, 'year' | 'month' | 'dayNum'>

/** The part of an event that lies on one day. Hours are clock hours: 9.5 is half past nine, 24 the end of the day. */
export type TimedEventSegment = Readonly<{
  ev: CalendarEvent
  dayIndex: number
  startHour: number
  endHour: number
  startsBeforeDay: boolean
  endsAfterDay: boolean
  /** Unique among all pieces, and the same when the same events are split again. */
  key: string
}>

/** The bar of an all-day event across the visible days. */
export type AllDayEventSegment = Readonly<{
  ev: CalendarEvent
  /** The index of the first day that the bar covers. */
  startIndex: number
  span: number
  row: number
  continuesBefore: boolean
  continuesAfter: boolean
  /** Unique among all bars, and the same when the same events are split again. */
  key: string
}>

const DAY_MS = 86_400_000

export const _civilOrdinal = (year: number, month: number, day: number): number =>
  Date.UTC(year, month - 1, day) / DAY_MS

/**
 * The first and the last day of an all-day event; its end time is the midnight after the last day. Null for unreadable
 * dates.
 */
export const _allDayOrdinalRange = ({
  startTime,
  endTime,
}: Pick<CalendarEvent, 'startTime' | 'endTime'>): readonly [first: number, last: number] | null => {
  const [start, end] = [startTime, endTime].map(time => calendarTimeMs(`${time.slice(0, 10)}T00:00Z`, 'UTC'))
  if (typeof start !== 'number' || typeof end !== 'number') return null
  return [start / DAY_MS, Math.max(start, end - DAY_MS) / DAY_MS]
}

/** Makes keys unique: a list can contain an event twice, and the second one gets a number added to its key. */
export const makeKeyDeduper = (): ((key: string) => string) => {
  const uses = new Map<string, number>()
  return key => {
    const earlier = uses.get(key) ?? 0
    uses.set(key, earlier + 1)
    return earlier === 0 ? key : `${key}#${earlier + 1}`
  }
}

/**
 * Splits timed events into one piece for each day that they touch. An event without a length is a point. `days` must
 * be consecutive.
 */
export const buildTimedEventSegments = (
  events: readonly CalendarEvent[],
  days: readonly CivilDay[],
  timezone: string,
): readonly TimedEventSegment[] => {
  const uniqueKey = makeKeyDeduper()
  const spans = days.map(day => spanOfDay(day, timezone))
  const hourAt = (time: number) => zonedDecimalHour(new Date(time), timezone)

  const segmentsOf = (ev: CalendarEvent): readonly TimedEventSegment[] => {
    const [start, end] = [calendarTimeMs(ev.startTime, timezone), calendarTimeMs(ev.endTime, timezone)]
    if (ev.allDay || start === null || end === null) return []
    const isPoint = end <= start
    return spans.flatMap((day, dayIndex) => {
      const isInDay = isPoint ? day.start <= start && start < day.end : start < day.end && end > day.start
      if (!isInDay) return []
      const from = Math.max(start, day.start)
      const to = isPoint ? end : Math.min(end, day.end)
      const startHour = start < day.start ? 0 : hourAt(start)
      const endHour = isPoint ? startHour : end >= day.end ? 24 : hourAt(end)
      const key = uniqueKey([ev.source, ev.accountEmail ?? '', ev.id, dayIndex, from, to].join(':'))
      const [startsBeforeDay, endsAfterDay] = [start < day.start, end > day.end]
      return { ev, dayIndex, startHour, endHour, startsBeforeDay, endsAfterDay, key }
    })
  }

  return events
    .flatMap(segmentsOf)
    .sort((one, other) => one.dayIndex - other.dayIndex || compareHours(one, other))
}

type EventHours = Pick<TimedEventSegment, 'ev' | 'startHour' | 'endHour'>

/** Sorts events in the order of a day. Of two that begin together, the shorter one comes first. */
export const compareHours = (one: EventHours, other: EventHours): number =>
  one.startHour - other.startHour || one.endHour - other.endHour || compareTitles(one.ev, other.ev)

/** Creates the bars of all-day events, each in the first row that is free. `days` must be consecutive. */
export const buildAllDayEventSegments = (
  events: readonly CalendarEvent[],
  days: readonly CivilDay[],
): readonly AllDayEventSegment[] => {
  const [firstDay] = days
  if (!firstDay) return []
  const firstOrdinal = _civilOrdinal(firstDay.year, firstDay.month, firstDay.dayNum)
  const lastIndex = days.length - 1
  const uniqueKey = makeKeyDeduper()

  const barsOf = (ev: CalendarEvent): readonly Omit<AllDayEventSegment, 'row'>[] => {
    const ordinals = ev.allDay && _allDayOrdinalRange(ev)
    if (!ordinals) return []
    const [first, last] = [ordinals[0] - firstOrdinal, ordinals[1] - firstOrdinal]
    if (last < 0 || first > lastIndex) return []
    const startIndex = Math.max(first, 0)
    const span = Math.min(last, lastIndex) - startIndex + 1
    const key = uniqueKey([ev.source, ev.accountEmail ?? '', ev.id].join(':'))
    return [{ ev, startIndex, span, continuesBefore: first < 0, continuesAfter: last > lastIndex, key }]
  }

  /** For each row, the day after its last bar. */
  const rowEnds: number[] = []
  return events
    .flatMap(barsOf)
    .sort(
      (one, other) =>
        one.startIndex - other.startIndex || other.span - one.span || compareTitles(one.ev, other.ev),
    )
    .map(bar => {
      const free = rowEnds.findIndex(end => end <= bar.startIndex)
      const row = free < 0 ? rowEnds.length : free
      rowEnds[row] = bar.startIndex + bar.span
      return { ...bar, row }
    })
}

const spanOfDay = ({ year, month, dayNum }: CivilDay, timezone: string): { start: number; end: number } => {
  const day = dayFrom(year, month, dayNum)
  const startOf = (date: string) => dayStart(date, timezone).getTime()
  return { start: startOf(day), end: startOf(addDays(day, 1)) }
}

const { compare } = new Intl.Collator()

export const compareTitles = (one: CalendarEvent, other: CalendarEvent): number =>
  compare(one.title || one.id, other.title || other.id)
