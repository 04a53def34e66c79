// The time zone in which this window shows the times of events. Screens can read it without loading the calendar's
// code.

import { defineStore } from 'pinia'
import { shallowRef } from 'vue'
import { canonicalTimeZoneId } from '#shared/calendar/time-zone-ids.ts'
import { isValidTimeZone, systemTimeZone } from '#shared/calendar/zoned-time.ts'
import { readStoredValue } from './stored-values.ts'

/**
 * Stored name of the zone that the user has chosen. Nothing is stored while the calendar follows the computer's zone.
 */
export const CHOSEN_ZONE = 'referenceTimezone'

export const isZone = (value: unknown): value is string => typeof value === 'string' && isValidTimeZone(value)

/** The computer's zone under its present name, as the pickers list it: some computers still use an outdated one. */
export const systemZone = (): string => canonicalTimeZoneId(systemTimeZone())

export const useCalendarZone = defineStore('calendarZone', () => {
  /** The zone of the opened calendar; undefined until it has been opened. */
  const opened = shallowRef<string>()

  return {
    opened,
    /**
     * Returns the zone to use now. Do not keep the result: until the calendar is opened, it follows the computer as it
     * travels.
     */
    read(): string {
      const chosen = opened.value ?? readStoredValue(CHOSEN_ZONE)
      return isZone(chosen) ? chosen : systemZone()
    },
  }
})
