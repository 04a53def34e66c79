/*
 * Divides list rows into day sections by comparing `sortTs` with the starts of yesterday, today
 * and tomorrow. Rows keep their incoming order within a section, so sorting them is up to the
 * caller.
 */
import { startOfDay } from '#renderer/composables/today.ts'
import type { DateGroup, DateGroupKey, ThreadRow } from './list-types.ts'

const GROUP_ORDER: readonly DateGroupKey[] = ['upcoming', 'today', 'yesterday', 'earlier']

export const groupByDate = (
  rows: readonly ThreadRow[],
  now: Date,
  labels: Readonly<Record<DateGroupKey, string>>,
): readonly DateGroup[] =>
  splitByDate(rows, now).map(([key, threads]) => ({ key, label: labels[key], threads }))

/** Splits the rows by the calendar of this device. Groups without a row are left out. */
export const splitByDate = <Row extends Pick<ThreadRow, 'sortTs'>>(
  rows: readonly Row[],
  now: Date,
): readonly (readonly [DateGroupKey, readonly Row[]])[] => {
  const yesterday = startOfDay(now, -1)
  const today = startOfDay(now)
  const tomorrow = startOfDay(now, 1)
  const groups = Map.groupBy(rows, ({ sortTs }): DateGroupKey => {
    // Checked from the latest bound down: a `sortTs` equal to `today` fails the first test and
    // lands in 'today'.
    if (sortTs >= tomorrow) return 'upcoming'
    if (sortTs >= today) return 'today'
    return sortTs >= yesterday ? 'yesterday' : 'earlier'
  })
  // Fixes the section order, whichever row came first.
  return GROUP_ORDER.flatMap(key => {
    const group = groups.get(key)
    return group ? [[key, group] as const] : []
  })
}
