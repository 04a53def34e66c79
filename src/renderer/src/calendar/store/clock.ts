import { useTimeoutFn } from '@vueuse/core'
import type { WindowState } from './state.ts'

const MINUTE_MS = 60_000

/** One timer for everything in the calendar that shows the time, so that all of it moves on together. */
export const runClock = (window: Pick<WindowState, 'now'>): void => {
  const { start } = useTimeoutFn(
    () => {
      window.now = Date.now()
      start()
    },
    () => MINUTE_MS - (Date.now() % MINUTE_MS),
    { immediate: false },
  )
  start()
}
