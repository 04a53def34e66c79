// Keeps the installed application up to date: looks for a newer version, downloads it in the background, and installs
// it when the user wants that or is away.

import { EventEmitter } from 'node:events'
import { SingleTimer } from '#main/foundation/clock.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { bindContext } from '#shared/bind-context.ts'
import type { UpdateStatus } from '#shared/types/update-status.ts'
import { ForcedRestartScheduler, settleForcedRestartLedger } from './forced-restart.ts'
import { applyAutoDownloadGate, probeInstallPermission } from './install-permission.ts'
import { describeUpdate, forcedRestartBlocker } from './shown-status.ts'
import { checkForUpdates, downloadUpdate } from './update-checks.ts'
import type { UpdateContext, UpdateNeeds } from './update-context.ts'
import { channelOf, refreshFeed, resolveDogfoodGate } from './update-feed.ts'
import { installUpdate, openDownloadPage } from './update-install.ts'
import { settlePersistedUpdateTelemetry } from './update-marker.ts'
import type { UpdateState } from './update-types.ts'
import { followUpdater } from './updater-events.ts'
import { isVersionNewer } from './versions.ts'

const STARTUP_DELAY_MS = 30_000
const PERIODIC_MS = 30 * 60_000

const log = getLogger('main')

export type UpdateService = ReturnType<typeof createUpdateService>

export const createUpdateService = (needs: UpdateNeeds) => {
  const { clock, environment, isPackaged, readIdleMs, track, updater, variables } = needs
  const startedAtMs = clock.now()
  const events = new EventEmitter<{ status: [UpdateStatus] }>()
  const startupTimer = new SingleTimer(clock)
  const periodicTimer = new SingleTimer(clock)
  const forcedRestart = new ForcedRestartScheduler({
    clock,
    readIdleMs,
    getUptimeMs: () => clock.now() - startedAtMs,
    buildTimeMs: environment.buildTime,
    getBlocker: () => forcedRestartBlocker(updates),
    install: () => installUpdate(updates, 'forced'),
    track,
  })
  const updates: UpdateContext = {
    ...needs,
    state: createFirstState(),
    retryTimer: new SingleTimer(clock),
    forcedRestart,
    pushStatus: () => void events.emit('status', describeUpdate(updates)),
    checkAgain: source => checkForUpdates(updates, source),
  }

  const startPeriodicTimer = (): void =>
    periodicTimer.arm(PERIODIC_MS, () => {
      startPeriodicTimer()
      void checkForUpdates(updates, 'periodic')
    })

  return {
    /** Called once, when the main window is there. */
    initialize(): void {
      if (!isPackaged && variables.VEDOVUD_DEV_UPDATE === '1') {
        log.warn('[Updater] Dev update forced packed:false')
        updater.usesDevelopmentConfiguration = true
      }
      log.info('[Updater] Feed', { feedUrl: environment.getUpdateURL() })
      refreshFeed(updates)
      followUpdater(updates)
      probeInstallPermission(updates)
      applyAutoDownloadGate(updates)

      startupTimer.arm(STARTUP_DELAY_MS, () => void checkForUpdates(updates, 'startup'))
      startPeriodicTimer()
      log.info('[Updater] Initialized', { startupDelayMs: STARTUP_DELAY_MS, periodicMs: PERIODIC_MS })
      setImmediate(() => {
        settlePersistedUpdateTelemetry({
          runningVersion: environment.appVersion,
          isVersionNewer,
          emit: track,
        })
        settleForcedRestartLedger(environment.appVersion)
      })
    },

    ...bindContext(updates, {
      getStatus: describeUpdate,
      checkForUpdates,
      downloadUpdate,
      installUpdate,
      openDownloadPage,
      /** Returns the channel that checks use at the moment. */
      getEffectiveChannel: channelOf,
      /** Removes the session from the updater's requests: a download that the next user starts must not carry it. */
      forgetSession: refreshFeed,
    }),

    onStatus(listener: (status: UpdateStatus) => void): () => void {
      events.on('status', listener)
      return () => void events.off('status', listener)
    },
    isInstalling: (): boolean => updates.state.status.installing,
    async resolveEffectiveChannel(): Promise<string> {
      await resolveDogfoodGate(updates)
      return channelOf(updates)
    },

    /** The last step of a quit. A staged version is installed after it. */
    shutdown(): void {
      startupTimer.cancel()
      periodicTimer.cancel()
      updates.retryTimer.cancel()
      forcedRestart.disarm()
    },
  }
}

const createFirstState = (): UpdateState => ({
  status: {
    checking: false,
    available: false,
    downloading: false,
    progress: 0,
    downloaded: false,
    installing: false,
  },
  isRestaging: false,
  restageActivityAtMs: 0,
  installsAfterRestage: false,
  installSource: 'user',
  checkGeneration: 0,
  checkStartedAtMs: 0,
  downloadActivityAtMs: 0,
  progressMilestone: 0,
  retryAttempt: 0,
  isDownloadFailureCounted: false,
  downloadFailureStreak: 0,
  isDownloadBlocked: false,
  cacheBustCount: 0,
  errorResponseHeaders: {},
  needsAdministrator: false,
  hasRefusedAdministrator: false,
  hasForeignOwner: false,
  isDogfood: false,
  reported: new Set(),
})
