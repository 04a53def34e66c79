import { getLogger } from '#main/foundation/logger.ts'
import { trackEvent } from '#main/foundation/tracking/facade.ts'
import type { PlatformWindow } from '#platform/window-types.ts'
import type { CrashNotice } from '#shared/types/crash-notice.ts'
import { isPageVisible } from './page-visibility.ts'

/** The waits before reloading after each crash in a row. The last one is repeated. */
const RELOAD_DELAYS_MS = [500, 2_000, 10_000, 30_000]
/** After this time without a crash, the count begins again. */
const STABLE_MS = 5 * 60_000
/** Reasons that mean that the page's process was asked to end. */
const CLEAN_ENDS = ['normal', 'clean-exit']

const notices = new WeakMap<PlatformWindow, CrashNotice>()

/** Returns the notice about the window's last crash, once. */
export const takeCrashNotice = (window: PlatformWindow): CrashNotice | null => {
  const notice = notices.get(window) ?? null
  notices.delete(window)
  return notice
}

/** Reloads the page after its process has ended, and leaves a notice for it. */
export const installRendererCrashRecovery = (window: PlatformWindow): void => {
  const log = getLogger('main')
  const installedAt = Date.now()
  let crashCount = 0
  let lastCrashAt = Number.NEGATIVE_INFINITY
  let reload: NodeJS.Timeout | undefined

  window.on('crashed', (reason, exitCode) => {
    const atMs = Date.now()
    const gapMs = atMs - lastCrashAt
    if (reload) {
      log.warn('[CrashRecovery] renderer_gone_echo', { reason, gapMs })
      return
    }
    crashCount = gapMs < STABLE_MS ? crashCount + 1 : 1
    lastCrashAt = atMs
    const action = CLEAN_ENDS.includes(reason) ? 'none' : 'reload'
    const uptimeSeconds = Math.round((atMs - installedAt) / 1000)
    log.error('[CrashRecovery] renderer_gone', {
      reason,
      exitCode,
      crashCount,
      action,
      visible: isPageVisible(window),
      uptimeS: uptimeSeconds,
    })
    const crash = { reason, exit_code: exitCode, crash_count: crashCount, action }
    trackEvent('error_renderer_process_gone', crash)
    if (action === 'none' || window.isClosed()) return

    notices.set(window, { reason, exitCode, crashCount, atMs })
    const delayMs = RELOAD_DELAYS_MS[crashCount - 1] ?? RELOAD_DELAYS_MS.at(-1)
    log.info('[CrashRecovery] recovery_reload', { crashCount, delayMs })
    reload = setTimeout(() => {
      reload = undefined
      void window.reload()
    }, delayMs).unref()
  })
  window.on('closed', () => clearTimeout(reload))
}
