// When the people of a meeting have time on one day. A person whose calendar could not be read counts as unknown,
// never as free.

import { clamp } from '@vueuse/core'
import { calendarTimeMs } from '#shared/calendar/event-time.ts'
import { zonedWallClockISO } from '#shared/calendar/zoned-time.ts'
import type { FreeBusyBlock, FreeBusySchedule, FreeBusySuggestion } from '#shared/types/calendar-accounts.ts'

/** In clock time, every day has this length, even when the clocks change. */
export const DAY_MINUTES = 24 * 60

const MINUTE_MS = 60_000
const NANOSECONDS_PER_MS = 1_000_000

/** Minutes of the day by the clock, from 0 to `DAY_MINUTES`. */
export type MinuteSpan = Readonly<{ startMin: number; endMin: number }>
export type DayBlock = MinuteSpan & Readonly<{ status: FreeBusyBlock['status'] }>
export type BusySegment = MinuteSpan & Readonly<{ count: number }>

export type SlotStatus = 'unknown' | 'busy' | 'tentative' | 'free'

export type AvailabilityVerdict = Readonly<{
  kind: 'conflict' | 'tentative' | 'noData' | 'free'
  /** The people who cause this verdict. */
  names: readonly string[]
  unknownCount: number
}>

export type SlotChip = Readonly<{
  date: string
  startMin: number
  durationMinutes: number
  outsideUsualHours: boolean
}>

/** `name` is the person's name in the user's contacts. */
export const attendeeDisplayName = (email: string, name = ''): string => name || email.replace(/@[^@]*$/, '')

type InstantSpan = Readonly<{ startMs: number; endMs: number }>

/** Null for times that cannot be read, or that have no length. */
export const spanOf = (
  { start, end }: Pick<FreeBusyBlock, 'start' | 'end'>,
  zone: string,
): InstantSpan | null => {
  const [startMs, endMs] = [calendarTimeMs(start, zone), calendarTimeMs(end, zone)]
  return startMs !== null && endMs !== null && endMs > startMs ? { startMs, endMs } : null
}

/** Converts blocks to minutes of the day in this zone, so that they can be compared with a local time. */
export const blocksToDayBlocks = (
  blocks: readonly FreeBusyBlock[],
  day: string,
  zone: string,
): readonly DayBlock[] => {
  const dayMs = Date.parse(`${day}T00:00Z`)
  return blocks.flatMap(({ status, ...times }) => {
    const span = spanOf(times, zone)
    if (!span) return []
    const [startMin, endMin] = clockTimesOf(span, zone).map(clockMs => (clockMs - dayMs) / MINUTE_MS)
    if (startMin === undefined || endMin === undefined || endMin <= 0 || startMin >= DAY_MINUTES) return []
    return { status, startMin: clamp(startMin, 0, DAY_MINUTES), endMin: clamp(endMin, 0, DAY_MINUTES) }
  })
}

/** The local times of both ends, as if they were UTC. */
const clockTimesOf = ({ startMs, endMs }: InstantSpan, zone: string): readonly [number, number] => {
  const start = Temporal.Instant.fromEpochMilliseconds(startMs).toZonedDateTimeISO(zone)
  const end = Temporal.Instant.fromEpochMilliseconds(endMs).toZonedDateTimeISO(zone)
  const [offsetBefore, offsetAfter] = [start, end].map(
    time => time.offsetNanoseconds / NANOSECONDS_PER_MS,
  ) as [number, number]
  const [startClock, endClock] = [startMs + offsetBefore, endMs + offsetAfter]
  const change = offsetAfter < offsetBefore ? start.getTimeZoneTransition('next') : null
  if (!change) return [startClock, endClock]
  // The clocks are put back during this span, so the hour that occurs twice is included as a whole.
  const changeMs = change.epochMilliseconds
  return [Math.min(startClock, changeMs + offsetAfter), Math.max(endClock, changeMs + offsetBefore)]
}

const overlap = (one: MinuteSpan, other: MinuteSpan): boolean =>
  one.startMin < other.endMin && one.endMin > other.startMin

export const attendeeSlotStatus = (
  { status }: Pick<FreeBusySchedule, 'status'>,
  blocks: readonly DayBlock[],
  slot: MinuteSpan,
): SlotStatus => {
  if (status !== 'known') return 'unknown'
  const meanwhile = new Set(blocks.filter(block => overlap(block, slot)).map(block => block.status))
  if (meanwhile.has('busy') || meanwhile.has('oof')) return 'busy'
  return meanwhile.has('tentative') ? 'tentative' : 'free'
}

type Entry = Readonly<{ email: string; name?: string | undefined; status: SlotStatus }>

export const computeVerdict = (entries: readonly Entry[]): AvailabilityVerdict => {
  const namesOf = (status: SlotStatus): readonly string[] =>
    entries
      .filter(entry => entry.status === status)
      .map(({ email, name }) => attendeeDisplayName(email, name))
  const unknownCount = namesOf('unknown').length
  const [busy, tentative] = [namesOf('busy'), namesOf('tentative')]
  if (busy.length > 0) return { kind: 'conflict', names: busy, unknownCount }
  if (tentative.length > 0) return { kind: 'tentative', names: tentative, unknownCount }
  return { kind: unknownCount === entries.length ? 'noData' : 'free', names: [], unknownCount }
}

type ZoneParts = Readonly<{ date: string; hour: number; minute: number }>

/** Null for an unknown zone. */
export const instantToZoneParts = (instant: Date, zone: string): ZoneParts | null => {
  try {
    const clockTime = zonedWallClockISO(instant, zone)
    return {
      date: clockTime.slice(0, 10),
      hour: Number(clockTime.slice(11, 13)),
      minute: Number(clockTime.slice(14, 16)),
    }
  } catch {
    // Without a zone there is no day on which to offer the time.
    return null
  }
}

/** Null for a suggestion that cannot be offered. */
export const suggestionToChip = (suggestion: FreeBusySuggestion, zone: string): SlotChip | null => {
  const span = spanOf(suggestion, zone)
  const start = span && instantToZoneParts(new Date(span.startMs), zone)
  if (!start) return null
  return {
    date: start.date,
    startMin: start.hour * 60 + start.minute,
    durationMinutes: Math.round((span.endMs - span.startMs) / MINUTE_MS),
    outsideUsualHours: suggestion.outsideUsualHours === true,
  }
}

/** Counts how many people are busy at each time. Overlapping events of one person count once. */
export const aggregateBusyCounts = (people: readonly (readonly DayBlock[])[]): readonly BusySegment[] => {
  const spans = people.flatMap(mergeBusyBlocks)
  const edges = new Set(spans.flatMap(({ startMin, endMin }) => [startMin, endMin]))
  const positions = [...edges].sort((one, other) => one - other)
  return positions.flatMap((startMin, index) => {
    const endMin = positions[index + 1]
    if (endMin === undefined) return []
    const count = spans.filter(span => overlap(span, { startMin, endMin })).length
    return count > 0 ? { startMin, endMin, count } : []
  })
}

const mergeBusyBlocks = (blocks: readonly DayBlock[]): readonly MinuteSpan[] => {
  const merged: { startMin: number; endMin: number }[] = []
  const busy = blocks.filter(({ status }) => status !== 'working_elsewhere')
  for (const { startMin, endMin } of busy.toSorted((one, other) => one.startMin - other.startMin)) {
    const last = merged.at(-1)
    if (last && startMin <= last.endMin) last.endMin = Math.max(last.endMin, endMin)
    else merged.push({ startMin, endMin })
  }
  return merged
}
