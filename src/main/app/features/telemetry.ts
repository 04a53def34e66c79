import { setTracker, trackEvent } from '#main/foundation/tracking/facade.ts'
import { trackingService } from '#main/foundation/tracking/service.ts'
import { finishTracking } from '../lifecycle/quit.ts'
import { InstallEvents } from '../telemetry/install-events.ts'
import type { Core } from './core.ts'
import type { UpdateServices } from './updates.ts'

/**
 * Measured from the beginning of the quit: after a hanging window, an unresponsive backend must not delay the user
 * again.
 */
const TRACKING_ENDS_AFTER_MS = 4000

/** Starts to send usage events, and stops at the quit. */
export const createTelemetry = ({ auth, config, environment }: Core, { updateService }: UpdateServices) => {
  const installEvents = new InstallEvents(config, updateService)

  const startTracking = (): void => {
    trackingService.initialize(auth)
    setTracker(trackingService)
    trackEvent('app_launched', { environment: environment.environmentName })
    installEvents.trackInstall()
  }

  return {
    services: { tracking: trackingService },
    start: [{ name: 'usage events', run: startTracking }],
    open: [{ name: 'first run', run: () => installEvents.trackFirstRun() }],
    quit: (quitStartMs: number) => [{ name: 'usage events', run: () => stopTracking(quitStartMs) }],
  }
}

const stopTracking = async (quitStartMs: number): Promise<void> => {
  trackEvent('app_quit', { uptime_ms: Math.round(process.uptime() * 1000) })
  await finishTracking(trackingService, TRACKING_ENDS_AFTER_MS - (performance.now() - quitStartMs))
  setTracker(undefined)
}
