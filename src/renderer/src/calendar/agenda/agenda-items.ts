// Builds the rows of the agenda: a heading for each day, followed by its events. Consecutive days without events share
// one row. Ordinals are days counted from 1 January 1970.

import { calendarEventKey } from '#shared/calendar/event-identity.ts'
import { calendarTimeMs } from '#shared/calendar/event-time.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import { eventDaySpan, ordinalOf, startOfOrdinal } from '../event/day-span.ts'
import { compareTitles, makeKeyDeduper } from '../grid/segments.ts'

/** An event on one of its days. */
export type AgendaEntry = Readonly<{
  ev: CalendarEvent
  key: string
  ordinal: number
  /** 1 on the event's first day, which can lie before the agenda. */
  dayIndex: number
  dayCount: number
  isFirstDay: boolean
  isLastDay: boolean
  /** `startMs` is set only on the day on which a timed event starts, `endMs` only on the day on which it ends. */
  startMs?: number
  endMs?: number
  /** The part of this day that the event takes. */
  sortMs: number
  dayEndMs: number
}>

export type AgendaItem = Readonly<{ key: string }> &
  (
    | Readonly<{ kind: 'day'; ordinal: number; isToday: boolean; count: number }>
    /** The all-day events. */
    | Readonly<{ kind: 'chips'; ordinal: number; chips: readonly AgendaEntry[] }>
    | Readonly<{ kind: 'row'; ordinal: number; entry: AgendaEntry }>
    /** The line at the current time. */
    | Readonly<{ kind: 'now'; ordinal: number }>
    | Readonly<{ kind: 'todayEmpty'; ordinal: number }>
    /** Days without events. The range includes `endOrdinal`. */
    | Readonly<{ kind: 'gap'; startOrdinal: number; endOrdinal: number }>
    | Readonly<{ kind: 'emptyDay'; ordinal: number; gapKey: string; isFirst: boolean }>
    | Readonly<{ kind: 'footer' }>
  )

type AgendaInput = Readonly<{
  events: readonly CalendarEvent[]
  startOrdinal: number
  dayCount: number
  tz: string
  nowMs: number
  /** Keys of the gaps that the user has unfolded. */
  expandedGaps?: ReadonlySet<string>
}>

type AgendaList = Readonly<{
  items: readonly AgendaItem[]
  /** The number of events with at least one entry. */
  eventCount: number
  todayOrdinal: number
  /** Index of the row with which today begins. -1 when the agenda does not include today. */
  todayIndex: number
}>

export const buildAgendaItems = ({
  events,
  startOrdinal,
  dayCount,
  tz,
  nowMs,
  expandedGaps = new Set(),
}: AgendaInput): AgendaList => {
  const endOrdinal = startOrdinal + Math.max(0, dayCount) - 1
  const todayOrdinal = ordinalOf(nowMs, tz)
  const entries = readEntries(events, startOrdinal, endOrdinal, tz)
  const entriesOfDay = Map.groupBy(entries, ({ ordinal }) => ordinal)

  const emptyDays = (from: number, to: number): readonly AgendaItem[] => {
    if (to < from) return []
    if (from <= todayOrdinal && todayOrdinal <= to)
      return [
        ...emptyDays(from, todayOrdinal - 1),
        { kind: 'todayEmpty', key: `today-empty:${todayOrdinal}`, ordinal: todayOrdinal },
        ...emptyDays(todayOrdinal + 1, to),
      ]
    // The key contains only the first day: the last gap grows with every loaded page, and must stay unfolded.
    const gapKey = `gap:${from}`
    if (from === to || !expandedGaps.has(gapKey))
      return [{ kind: 'gap', key: gapKey, startOrdinal: from, endOrdinal: to }]
    return Array.from({ length: to - from + 1 }, (_, index) => ({
      kind: 'emptyDay',
      key: `empty:${from + index}`,
      ordinal: from + index,
      gapKey,
      isFirst: index === 0,
    }))
  }

  const items: AgendaItem[] = []
  let firstEmptyDay = startOrdinal
  for (const ordinal of [...entriesOfDay.keys()].sort((one, other) => one - other)) {
    items.push(...emptyDays(firstEmptyDay, ordinal - 1))
    items.push(...itemsOfDay(ordinal, entriesOfDay.get(ordinal) ?? [], todayOrdinal, nowMs))
    firstEmptyDay = ordinal + 1
  }
  items.push(...emptyDays(firstEmptyDay, endOrdinal))

  return {
    items,
    eventCount: new Set(entries.map(({ ev }) => calendarEventKey(ev))).size,
    todayOrdinal,
    todayIndex: items.findIndex(item => item.kind === 'todayEmpty' || (item.kind === 'day' && item.isToday)),
  }
}

type Placed = Readonly<{ window: string; entries: readonly AgendaEntry[] }>

/**
 * The entries of each list of events. Placing thousands of events is slow, and mostly only the clock or a gap has
 * changed.
 */
const placed = new WeakMap<readonly CalendarEvent[], Placed>()

const readEntries = (
  events: readonly CalendarEvent[],
  startOrdinal: number,
  endOrdinal: number,
  tz: string,
): readonly AgendaEntry[] => {
  const window = [startOrdinal, endOrdinal, tz].join()
  const known = placed.get(events)
  if (known?.window === window) return known.entries
  const entries = createEntries(events, startOrdinal, endOrdinal, tz)
  placed.set(events, { window, entries })
  return entries
}

const createEntries = (
  events: readonly CalendarEvent[],
  startOrdinal: number,
  endOrdinal: number,
  tz: string,
): readonly AgendaEntry[] => {
  const uniqueKey = makeKeyDeduper()
  return events.flatMap(ev => {
    const span = eventDaySpan(ev, tz)
    const first = Math.max(span?.start ?? 0, startOrdinal)
    const last = Math.min(span?.end ?? -1, endOrdinal)
    if (!span || last < first) return []
    const eventKey = calendarEventKey(ev)
    return Array.from({ length: last - first + 1 }, (_, index): AgendaEntry => {
      const ordinal = first + index
      const [isFirstDay, isLastDay] = [ordinal === span.start, ordinal === span.end]
      const startMs = isFirstDay && !ev.allDay ? calendarTimeMs(ev.startTime, tz) : null
      const endMs = isLastDay && !ev.allDay ? calendarTimeMs(ev.endTime, tz) : null
      return {
        ev,
        key: uniqueKey(`${eventKey}@${ordinal}`),
        ordinal,
        dayIndex: ordinal - span.start + 1,
        dayCount: span.end - span.start + 1,
        isFirstDay,
        isLastDay,
        ...(startMs !== null && { startMs }),
        ...(endMs !== null && { endMs }),
        sortMs: startMs ?? startOfOrdinal(ordinal, tz),
        dayEndMs: endMs ?? startOfOrdinal(ordinal + 1, tz),
      }
    })
  })
}

const itemsOfDay = (
  ordinal: number,
  entries: readonly AgendaEntry[],
  todayOrdinal: number,
  nowMs: number,
): readonly AgendaItem[] => {
  const isToday = ordinal === todayOrdinal
  const chips = entries.filter(({ ev }) => ev.allDay).sort(compareChips)
  const rows = entries.filter(({ ev }) => !ev.allDay).sort(compareRows)
  const items: AgendaItem[] = [
    { kind: 'day', key: `day:${ordinal}`, ordinal, isToday, count: entries.length },
    ...(chips.length > 0 ? [{ kind: 'chips', key: `chips:${ordinal}`, ordinal, chips } as const] : []),
    ...rows.map(entry => ({ kind: 'row', key: entry.key, ordinal, entry }) as const),
  ]
  if (!isToday) return items
  // The line comes after the last event that is over, not before the first unfinished one: an event that lasts the
  // whole day would then keep the line above all others.
  const next = rows.findLastIndex(({ dayEndMs }) => dayEndMs <= nowMs) + 1
  const place = items.length - rows.length + next
  return items.toSpliced(place, 0, { kind: 'now', key: `now:${ordinal}`, ordinal })
}

/** Events that began earlier or last longer come first, so that they keep their place from day to day. */
const compareChips = (one: AgendaEntry, other: AgendaEntry): number =>
  other.dayIndex - one.dayIndex || other.dayCount - one.dayCount || compareTitles(one.ev, other.ev)

const compareRows = (one: AgendaEntry, other: AgendaEntry): number =>
  one.sortMs - other.sortMs || one.dayEndMs - other.dayEndMs || compareTitles(one.ev, other.ev)

/** Scrolls to today, or to the current time if so much of today is over that the line would be out of view. */
export const agendaInitialScrollTarget = (
  items: readonly AgendaItem[],
  todayIndex: number,
  foldRows = 6,
): Readonly<{ index: number; align: 'start' | 'center' }> | null => {
  if (todayIndex < 0) return null
  const nowIndex = items.findIndex(({ kind }) => kind === 'now')
  return nowIndex - todayIndex > foldRows
    ? { index: nowIndex, align: 'center' }
    : { index: todayIndex, align: 'start' }
}
