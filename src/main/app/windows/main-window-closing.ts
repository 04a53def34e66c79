import { trackEvent } from '#main/foundation/tracking/facade.ts'
import type { PlatformWindow } from '#platform/window-types.ts'
import { closeIfWanted } from './close-rules.ts'

export type ClosingServices = Readonly<{
  /** Returns true when the application quits, the system ends the session, or an update is being installed. */
  isEnding: () => boolean
  /** Stores what is being typed. Returns false when that has failed and the user wants to keep the window. */
  mayEnd: () => Promise<boolean>
  platform?: NodeJS.Platform
}>

/**
 * Returns the rule for closing the main window. On systems where applications continue without a window it is only
 * hidden; elsewhere it closes.
 */
export const mainWindowCloseRule = (
  window: PlatformWindow,
  { isEnding, mayEnd, platform = process.platform }: ClosingServices,
) => {
  const livesOn = platform === 'win32' || platform === 'darwin'
  const close = closeIfWanted(window, mayEnd)
  return async (): Promise<void> => {
    if (livesOn && !isEnding()) {
      await window.hide()
      trackEvent('app_hide_to_tray', { platform: platform === 'win32' ? 'win' : 'mac' })
      return
    }
    await close()
  }
}
