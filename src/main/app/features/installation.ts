/*
 * Handles where the application is installed, the identity of the device and the saving of
 * preferences, independent of the user. The offer to move waits for the first shown main window,
 * since its message box needs one.
 */
import { appLocation } from '#main/foundation/app-location.ts'
import { flushDeferredJsonWritesSync } from '#main/foundation/deferred-json.ts'
import { getLogger } from '#main/foundation/logger.ts'
import type { Core } from './core.ts'

const log = getLogger('main')

/** Sets up what belongs to this copy of the application, whoever is signed in. */
export const createInstallation = ({ appWindows, device, lifecycle }: Core) => {
  appLocation.quitAfterMove(
    () => void lifecycle.quit(),
    () => appWindows.mayEnd(),
  )
  // `once` limits the offer to one per run, and a failure is only logged.
  appWindows.events.once('mainFirstShown', window => {
    appLocation
      .offerMoveToApplications(appWindows.showMessageBox, window)
      .catch(error => log.warn('[App] move-to-Applications offer threw', { reason: error }))
  })
  return {
    start: [
      { name: 'install location', run: () => appLocation.probeAppLocation() },
      { name: 'device', run: () => device.initialize() },
    ],
    quit: [{ name: 'preferences', run: flushDeferredJsonWritesSync }],
  }
}
