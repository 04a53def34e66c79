import { useEventListener, useIntervalFn } from '@vueuse/core'
import { computed, type Ref, shallowRef } from 'vue'

/** How often the day is checked. A timer set for midnight would be late by however long the computer has slept. */
const DAY_CHECK_MS = 10_000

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

/** Returns when a day starts, by the clock of this device. */
export const startOfDay = (day: Date, daysLater = 0): number =>
  new Date(day.getFullYear(), day.getMonth(), day.getDate() + daysLater).getTime()
