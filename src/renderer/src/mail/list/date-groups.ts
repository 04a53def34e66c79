import { useEventListener, useIntervalFn } from '@vueuse/core'
import { computed, type Ref, shallowRef } from 'vue'
import type { DateGroup, DateGroupKey, ThreadRow } from './list-types.ts'

const GROUP_ORDER: readonly DateGroupKey[] = ['upcoming', 'today', 'yesterday', 'earlier']

/** A timer set for midnight would be late by however long the computer has slept. */
const DAY_CHECK_MS = 10_000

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

/** The start of the present day. Changes once a day. */
export const useToday = (): Readonly<Ref<Date>> => {
  const midnight = shallowRef(startOfDay(new Date()))
  const check = () => {
    midnight.value = startOfDay(new Date())
  }
  useIntervalFn(check, DAY_CHECK_MS)
  useEventListener('focus', check)
  return computed(() => new Date(midnight.value))
}

const startOfDay = (day: Date, daysLater = 0): number =>
  new Date(day.getFullYear(), day.getMonth(), day.getDate() + daysLater).getTime()
