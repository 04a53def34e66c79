import { trackEvent } from '#main/foundation/tracking/facade.ts'
import type { PlatformWindow } from '#platform/window-types.ts'
import { closeIfWanted } from './close-rules.ts'

export type ClosingServices = Readonly<{
  /** The application quits, the system ends the session, or an update is being installed. */
  isEnding: () => boolean
  /** Stores what is being typed. False when that has failed and the user would rather keep the window. */
  mayEnd: () => Promise<boolean>
  platform?: NodeJS.Platform
}>

/** Where applications live on without a window it only goes out of sight; elsewhere it closes. */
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
