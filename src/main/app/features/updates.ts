/*
 * Joins the platform's updater with the service that decides about updates, and reports each
 * status to all windows. The updater gets the channel, the version and the lifecycle; the service
 * gets the updater, the session, the settings and the checks it makes before it interrupts the
 * user. The returned steps initialise the service, make it forget the session at sign-out and shut
 * it down at the quit.
 */
import { appLocation } from '#main/foundation/app-location.ts'
import { systemClock } from '#main/foundation/clock.ts'
import { sendRequest } from '#main/foundation/http/transport.ts'
import { trackEvent } from '#main/foundation/tracking/facade.ts'
import { thisSystem } from '#main/updates/installer-system.ts'
import { createUpdateService } from '#main/updates/update-service.ts'
import { logOfUpdater } from '#main/updates/updater-events.ts'
import { isVersionNewer } from '#main/updates/versions.ts'
import type { Power } from '#platform/system/power.ts'
import { openUpdater } from '#platform/updater/updater.ts'
import type { Core } from './core.ts'

/**
 * Derived from the returned object, so the type follows when a service is added there.
 */
export type UpdateServices = ReturnType<typeof createUpdates>['services']

/**
 * Creates the service for new versions of the application. A staged version is installed at the end of the quit, after
 * all other steps.
 */
export const createUpdates = (core: Core, power: Pick<Power, 'readIdleMs'>) => {
  const { appWindows, auth, config, environment, launch, lifecycle, sendToAllWindows, shell, userInfo } = core
  const updater = openUpdater({
    channel: environment.channelName,
    version: environment.appVersion,
    isVersionNewer,
    userDataFolder: environment.userDataPath,
    sendRequest,
    lifecycle,
    log: logOfUpdater(),
  })
  const updateService = createUpdateService({
    updater,
    environment,
    isPackaged: launch.facts.isPackaged,
    variables: launch.variables,
    config,
    auth,
    // Missing information about the user counts as false.
    isDogfood: async () => (await userInfo.getUserCenterInfo())?.isDogfood ?? false,
    location: appLocation,
    openAddress: shell.openAddress,
    mayEnd: () => appWindows.mayEnd(),
    readIdleMs: power.readIdleMs,
    sendRequest,
    track: trackEvent,
    system: thisSystem,
    clock: systemClock,
  })
  updateService.onStatus(status => sendToAllWindows('update', 'onStatus', status))
  // The windows get a function and not a value, because an installation can begin long after this
  // line has run.
  appWindows.closeDuringInstallation(() => updateService.isInstalling())
  return {
    services: { updateService },
    start: [{ name: 'updates', run: () => updateService.initialize() }],
    signOut: [{ name: 'updates', run: () => updateService.forgetSession() }],
    quit: [{ name: 'updates', run: () => updateService.shutdown() }],
  }
}
