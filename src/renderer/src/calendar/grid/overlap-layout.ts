// Puts the events of a column side by side where they overlap, each as wide as there is room.

import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import { clipSegment, type HourRange, isFullDay } from './geometry.ts'
import { compareHours, type TimedEventSegment } from './segments.ts'

/** Events that overlap, directly or through others, share a cluster. Its sub-columns are equally wide. */
type Place = Readonly<{
  /** The first of the sub-columns that it takes. */
  col: number
  colSpan: number
  totalCols: number
}>

export type LaidOutSegment = Place &
  Readonly<{
    segment: TimedEventSegment
    ev: CalendarEvent
    key: string
    /** These two are within the hours that show. */
    startHour: number
    endHour: number
    clippedStart: boolean
    clippedEnd: boolean
  }>

type EventHours = Pick<TimedEventSegment, 'ev' | 'startHour' | 'endHour'>
type Placed<Hours> = Readonly<{ hours: Hours; end: number; col: number }>

/**
 * Every event is drawn high enough to read its title. If a short one took less room than that, the next one would hide
 * it. In the night when clocks go back, an event can even end at an earlier hour than it starts.
 */
const LEAST_HOURS = 0.25

const drawnEnd = ({ startHour, endHour }: EventHours): number => Math.max(endHour, startHour + LEAST_HOURS)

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
    const end = drawnEnd(hours)
    const free = columnEnds.findIndex(columnEnd => columnEnd <= hours.startHour)
    const col = free < 0 ? columnEnds.length : free
    columnEnds[col] = end
    clusterEnd = Math.max(...columnEnds)
    clusters.at(-1)?.push({ hours, end, col })
  }
  return clusters.flatMap(widen)
}

/** To the right, up to the next event that it would cover. */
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

/** A whole day hides nothing, also not what has no length and lies at its first midnight. */
const clipTo = ({ startHour, endHour }: TimedEventSegment, range: HourRange) =>
  isFullDay(range)
    ? { startHour, endHour, clippedStart: false, clippedEnd: false }
    : clipSegment(startHour, endHour, range)

/** Only what lies in the hours that show. */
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
