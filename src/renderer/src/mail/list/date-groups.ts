import { startOfDay } from '#renderer/composables/today.ts'
import type { DateGroup, DateGroupKey, ThreadRow } from './list-types.ts'

const GROUP_ORDER: readonly DateGroupKey[] = ['upcoming', 'today', 'yesterday', 'earlier']

/** By the calendar of this device. Groups without a row are left out. */
export const groupByDate = (
  rows: readonly ThreadRow[],
  now: Date,
  labels: Readonly<Record<DateGroupKey, string>>,
): readonly DateGroup[] => {
  const yesterday = startOfDay(now, -1)
  const today = startOfDay(now)
  const tomorrow = startOfDay(now, 1)
  const groups = Map.groupBy(rows, ({ sortTs }): DateGroupKey => {
    if (sortTs >= tomorrow) return 'upcoming'
    if (sortTs >= today) return 'today'
    return sortTs >= yesterday ? 'yesterday' : 'earlier'
  })
  return GROUP_ORDER.flatMap(key => {
    const threads = groups.get(key)
    return threads ? [{ key, label: labels[key], threads }] : []
  })
}
