// Shows a window whose page does not load, and reloads the page once. Normally a window is shown when its page has
// loaded.

import { getLogger } from '#main/foundation/logger.ts'
import type { PlatformWindow } from '#platform/window-types.ts'
import { BootTelemetry } from '../telemetry/boot-telemetry.ts'
import { isPageVisible } from './page-visibility.ts'

const FALLBACK_SHOW_DELAY_MS = 3_000
const LOAD_WATCHDOG_TIMEOUT_MS = 15_000
const LOAD_LOOK_MS = 1000
const LOAD_WATCHDOG_MAX_RELOADS = 1

type BootOptions = Readonly<{
  /** Returns false when the application should start without showing its window. */
  shouldShowOnBoot?: () => boolean
  onShown?: () => void
}>

export const installBootVisibilityGuards = (
  window: PlatformWindow,
  { shouldShowOnBoot = () => true, onShown }: BootOptions = {},
): void => {
  const log = getLogger('main')
  const start = performance.now()
  const waitedMs = () => Math.round(performance.now() - start)
  let wasShown = false
  let reloads = 0
  let looks = 0

  const showForBoot = (): boolean => {
    if (wasShown || window.isClosed() || !shouldShowOnBoot()) return false
    wasShown = true
    void window.show().then(onShown)
    return true
  }

  const fallback = setTimeout(() => {
    if (!showForBoot()) return
    log.warn('[BootGuard] Fallback show fired — ready-to-show missing', { waitedMs: waitedMs() })
    BootTelemetry.fallbackShow(waitedMs())
  }, FALLBACK_SHOW_DELAY_MS)

  const checkLoad = () => {
    if (reloads === LOAD_WATCHDOG_MAX_RELOADS) {
      log.error('[BootGuard] Load watchdog exhausted — boot navigation still not finished', {
        waitedMs: waitedMs(),
        reloads,
      })
      BootTelemetry.loadWatchdogExhausted(waitedMs())
      clearInterval(watchdog)
      return
    }
    reloads += 1
    log.warn('[BootGuard] Load watchdog fired — did-finish-load missing, reloading', {
      waitedMs: waitedMs(),
      attempt: reloads,
    })
    BootTelemetry.loadWatchdogReload(waitedMs(), reloads)
    void window.reload()
  }
  // Counts regular ticks instead of the time that has passed. A machine that has slept or was too busy gave the page no
  // time either, and all of that counts as one tick.
  const watchdog = setInterval(() => {
    looks += 1
    if ((looks * LOAD_LOOK_MS) % LOAD_WATCHDOG_TIMEOUT_MS === 0) checkLoad()
  }, LOAD_LOOK_MS)

  const stop = () => {
    clearTimeout(fallback)
    clearInterval(watchdog)
    for (const stopListening of listeners) stopListening()
  }
  const listeners = [
    window.on('loaded', () => {
      stop()
      if (!showForBoot() && wasShown && !isPageVisible(window)) void window.show()
    }),
    window.on('closed', stop),
  ]
}
