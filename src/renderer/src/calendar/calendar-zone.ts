// In which zone this window tells the times of events, for screens that do not wait for the calendar's code.

import { defineStore } from 'pinia'
import { shallowRef } from 'vue'
import { canonicalTimeZoneId } from '#shared/calendar/time-zone-ids.ts'
import { isValidTimeZone, systemTimeZone } from '#shared/calendar/zoned-time.ts'
import { readStoredValue } from './stored-values.ts'

/** Stored is only a zone that the user has chosen. */
export const CHOSEN_ZONE = 'referenceTimezone'

export const isZone = (value: unknown): value is string => typeof value === 'string' && isValidTimeZone(value)

/** By its present name, as the pickers have it: some computers still use an old one. */
export const systemZone = (): string => canonicalTimeZoneId(systemTimeZone())

export const useCalendarZone = defineStore('calendarZone', () => {
  /** The calendar's own, once that has been opened. */
  const opened = shallowRef<string>()

  return {
    opened,
    /** Ask again after a while: a calendar that has not been opened follows the computer when it travels. */
    read(): string {
      const chosen = opened.value ?? readStoredValue(CHOSEN_ZONE)
      return isZone(chosen) ? chosen : systemZone()
    },
  }
})
