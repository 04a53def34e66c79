// Opens the calendar store alone, without a main process, while the clock stands still.

import { createPinia, disposePinia, setActivePinia } from 'pinia'
import { vi } from 'vitest'
import { useCalendar } from '#renderer/calendar/store/use-calendar.ts'
import { BRIDGE_GLOBAL } from '#shared/bridge/vedovud-bridge.ts'
import { afterUse } from '../after-use.ts'

type Place = Readonly<{ computer?: string; calendar?: string }>

/** Shows the week of a time. Both time zones are UTC unless the options say otherwise. */
export const openCalendarAt = (time: string, { computer = 'UTC', calendar: zone = 'UTC' }: Place = {}) => {
  const usageEvents: unknown[][] = []
  vi.stubEnv('TZ', computer)
  vi.useFakeTimers({ now: new Date(time) })
  vi.stubGlobal('localStorage', { getItem: () => null, setItem: () => undefined })
  vi.stubGlobal(BRIDGE_GLOBAL, {
    tracking: { event: async (...event: unknown[]) => void usageEvents.push(event) },
  })
  const pinia = createPinia()
  setActivePinia(pinia)
  afterUse(() => {
    disposePinia(pinia)
    vi.useRealTimers()
    vi.unstubAllEnvs()
    vi.unstubAllGlobals()
  })
  const calendar = useCalendar()
  calendar.setReferenceTz(zone)
  calendar.goToThisWeek()
  return { calendar, usageEvents }
}
