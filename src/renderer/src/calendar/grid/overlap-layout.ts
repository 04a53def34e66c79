// Places overlapping events of a column side by side, each as wide as there is room.

import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import { clipSegment, type HourRange, isFullDay } from './geometry.ts'
import { compareHours, type TimedEventSegment } from './segments.ts'

/**
 * The place of an event within its cluster: the events that overlap, directly or through others. All sub-columns of a
 * cluster have the same width.
 */
type Place = Readonly<{
  /** The first sub-column that the event takes. */
  col: number
  colSpan: number
  totalCols: number
}>

export type LaidOutSegment = Place &
  Readonly<{
    segment: TimedEventSegment
    ev: CalendarEvent
    key: string
    /** The visible part of the event. */
    startHour: number
    endHour: number
    clippedStart: boolean
    clippedEnd: boolean
  }>

type EventHours = Pick<TimedEventSegment, 'ev' | 'startHour' | 'endHour'>
type Placed<Hours> = Readonly<{ hours: Hours; end: number; col: number }>

/**
 * The least height of an event, in hours. Every event is drawn high enough for its title; if a short one took less
 * room in the layout, the next would hide it. In the night when clocks go back, an event can even end at an earlier
 * hour than it starts.
 */
const LEAST_HOURS = 0.25

const displayedEndOf = ({ startHour, endHour }: EventHours): number =>
  Math.max(endHour, startHour + LEAST_HOURS)

export const layoutDayEvents = <Hours extends EventHours>(
  events: readonly Hours[],
): readonly (Hours & Place)[] => {
  const clusters: Placed<Hours>[][] = []
  let clusterEnd = Number.NEGATIVE_INFINITY
  let columnEnds: number[] = []
  for (const hours of events.toSorted(compareHours)) {
    if (hours.startHour >= clusterEnd) {
      clusters.push([])
      columnEnds = []
    }
    const end = displayedEndOf(hours)
    const free = columnEnds.findIndex(columnEnd => columnEnd <= hours.startHour)
    const col = free < 0 ? columnEnds.length : free
    columnEnds[col] = end
    clusterEnd = Math.max(...columnEnds)
    clusters.at(-1)?.push({ hours, end, col })
  }
  return clusters.flatMap(widen)
}

/** Extends events to the right, up to the next event that they would cover. */
const widen = <Hours extends EventHours>(cluster: readonly Placed<Hours>[]): readonly (Hours & Place)[] => {
  const totalCols = Math.max(...cluster.map(({ col }) => col)) + 1
  return cluster.map(({ hours, end, col }) => {
    const inTheWay = cluster.filter(
      other => other.col > col && other.hours.startHour < end && hours.startHour < other.end,
    )
    const nextCol = Math.min(totalCols, ...inTheWay.map(other => other.col))
    return { ...hours, col, colSpan: nextCol - col, totalCols }
  })
}

/** A whole day cuts nothing off, not even an event without a length at its first midnight. */
const clipTo = ({ startHour, endHour }: TimedEventSegment, range: HourRange) =>
  isFullDay(range)
    ? { startHour, endHour, clippedStart: false, clippedEnd: false }
    : clipSegment(startHour, endHour, range)

/** Lays out the events of a column that lie within the visible hours. */
export const layoutColumn = (
  segments: readonly TimedEventSegment[],
  range: HourRange,
): readonly LaidOutSegment[] =>
  layoutDayEvents(
    segments.flatMap(segment => {
      const clip = clipTo(segment, range)
      return clip ? [{ ...clip, segment, ev: segment.ev, key: segment.key }] : []
    }),
  )
