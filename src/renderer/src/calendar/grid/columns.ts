// The columns of the day grid in reading order, the events in each of them, and the events that folded hours hide.

import { classifyHidden, type HourRange, isFullDay } from './geometry.ts'
import { type LaidOutSegment, layoutColumn } from './overlap-layout.ts'
import { groupSegmentsByPerson, type PersonColumn, type PersonIndex } from './person-columns.ts'
import type { GridDay, TimedEventSegment } from './segments.ts'

/** A day, or one person's day while days are split by person. */
export type GridColumn = Readonly<{
  key: string
  day: GridDay
  person?: PersonColumn
  /** A colleague's column, in which nothing can be selected or created. */
  readOnly: boolean
  /** The column that has the day's button and all markers of the day. */
  primary: boolean
  /** The first column of a person. */
  blockStart: boolean
}>

/** One column for each day, or with two or more people, one for each person and day. */
export const gridColumns = (
  days: readonly GridDay[],
  people: readonly PersonColumn[],
): readonly GridColumn[] => {
  if (people.length < 2)
    return days.map(day => ({
      key: String(day.index),
      day,
      readOnly: false,
      primary: true,
      blockStart: false,
    }))
  return people.flatMap(person =>
    days.map((day, position) => ({
      key: `${day.index}:${person.id}`,
      day,
      person,
      readOnly: person.readOnly,
      primary: !person.readOnly,
      blockStart: position === 0,
    })),
  )
}

/** Keyed by the index of the day in the range. */
export type SegmentsByDay = ReadonlyMap<number, readonly TimedEventSegment[]>

/** The laid-out events of each column, by the column's key. */
export const layoutColumns = (
  columns: readonly GridColumn[],
  segmentsByDay: SegmentsByDay,
  range: HourRange,
  index: PersonIndex,
): ReadonlyMap<string, readonly LaidOutSegment[]> => {
  const people = columns.flatMap(({ person }) => person ?? [])
  return new Map(
    columns.map(({ key, day, person }) => {
      const ofDay = segmentsByDay.get(day.index) ?? []
      const segments = person ? groupSegmentsByPerson(ofDay, people, index).get(person.id) : ofDay
      return [key, layoutColumn(segments ?? [], range)]
    }),
  )
}

/** How many events lie before and after the visible hours, and the nearest hour at which one of them starts. */
export type HiddenEvents = Readonly<{
  before: number
  after: number
  beforeAnchorHour: number
  afterAnchorHour: number
}>

/** The hidden events of each day. Days that hide nothing are left out. */
export const hiddenByDay = (
  segmentsByDay: SegmentsByDay,
  range: HourRange,
): ReadonlyMap<number, HiddenEvents> => {
  if (isFullDay(range)) return new Map()
  const hidden = [...segmentsByDay].map(([dayIndex, segments]) => {
    const startsOn = (side: 'before' | 'after'): readonly number[] =>
      segments
        .filter(({ startHour, endHour }) => classifyHidden(startHour, endHour, range) === side)
        .map(({ startHour }) => startHour)
    const [before, after] = [startsOn('before'), startsOn('after')]
    const counts = {
      before: before.length,
      after: after.length,
      beforeAnchorHour: Math.max(0, ...before),
      afterAnchorHour: Math.min(24, ...after),
    }
    return [dayIndex, counts] as const
  })
  return new Map(hidden.filter(([, { before, after }]) => before + after > 0))
}
