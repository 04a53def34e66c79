import { useTimeoutFn } from '@vueuse/core'
import type { WindowState } from './state.ts'

const MINUTE_MS = 60_000
/**
 * The clock is compared this often because timers stand still while the computer sleeps: in the morning, yesterday
 * would stay "today" for the rest of its minute.
 */
const CHECK_MS = 3000

const minuteOf = (timeMs: number): number => Math.floor(timeMs / MINUTE_MS)

/**
 * Keeps `window.now` up to date. One timer serves everything in the calendar that shows the time, so that all of it
 * moves on together.
 */
export const startClock = (window: Pick<WindowState, 'now'>): void => {
  const { start } = useTimeoutFn(
    () => {
      const now = Date.now()
      if (minuteOf(now) !== minuteOf(window.now)) window.now = now
      start()
    },
    () => Math.min(CHECK_MS, MINUTE_MS - (Date.now() % MINUTE_MS)),
    { immediate: false },
  )
  start()
}
