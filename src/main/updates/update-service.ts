// Keeps the installed application current: looks for a newer version, has it downloaded in the background, and installs
// it when the user wishes or is away.

import { EventEmitter } from 'node:events'
import { SingleTimer } from '#main/foundation/clock.ts'
import { getLogger } from '#main/foundation/logger.ts'
import type { DownloadPageEntry } from '#shared/bridge/update.ts'
import type { UpdateStatus } from '#shared/types/update-status.ts'
import { ForcedRestartScheduler, settleForcedRestartLedger } from './forced-restart.ts'
import { applyAutoDownloadGate, probeInstallPermission } from './install-permission.ts'
import { describeUpdate, forcedRestartBlocker } from './shown-status.ts'
import { checkForUpdates, downloadUpdate } from './update-checks.ts'
import type { UpdateContext, UpdateNeeds } from './update-context.ts'
import { channelOf, refreshFeed, resolveDogfoodGate } from './update-feed.ts'
import { installUpdate, openDownloadPage } from './update-install.ts'
import { settlePersistedUpdateTelemetry } from './update-marker.ts'
import type { CheckAnswer, CheckSource, InstallSource, UpdateControls, UpdateState } from './update-types.ts'
import { followUpdater } from './updater-events.ts'
import { isVersionNewer } from './versions.ts'

const STARTUP_DELAY_MS = 30_000
const PERIODIC_MS = 30 * 60_000

const log = getLogger('main')

export class UpdateService implements UpdateControls {
  readonly #updates: UpdateContext
  readonly #forcedRestart: ForcedRestartScheduler
  readonly #events = new EventEmitter<{ status: [UpdateStatus] }>()
  readonly #startupTimer: SingleTimer
  readonly #periodicTimer: SingleTimer

  constructor(needs: UpdateNeeds) {
    const { clock, environment, readIdleMs, track } = needs
    const startedAtMs = clock.now()
    this.#startupTimer = new SingleTimer(clock)
    this.#periodicTimer = new SingleTimer(clock)
    this.#forcedRestart = new ForcedRestartScheduler({
      clock,
      readIdleMs,
      getUptimeMs: () => clock.now() - startedAtMs,
      buildTimeMs: environment.buildTime,
      getBlocker: () => forcedRestartBlocker(this.#updates),
      install: () => this.installUpdate('forced'),
      track,
    })
    this.#updates = {
      ...needs,
      state: createFirstState(),
      retryTimer: new SingleTimer(clock),
      forcedRestart: this.#forcedRestart,
      pushStatus: () => void this.#events.emit('status', this.getStatus()),
      checkAgain: source => this.checkForUpdates(source),
    }
  }

  /** Once, when the main window is there. */
  initialize(): void {
    const updates = this.#updates
    const { environment, isPackaged, track, updater, variables } = updates
    if (!isPackaged && variables.VEDOVUD_DEV_UPDATE === '1') {
      log.warn('[Updater] Dev update forced packed:false')
      updater.usesDevelopmentConfiguration = true
    }
    log.info(`[Updater] Feed feed_url:${environment.getUpdateURL()}`)
    refreshFeed(updates)
    followUpdater(updates)
    probeInstallPermission(updates)
    applyAutoDownloadGate(updates)

    this.#startupTimer.arm(STARTUP_DELAY_MS, () => void this.checkForUpdates('startup'))
    this.#startPeriodicTimer()
    log.info(`[Updater] Initialized startup_delay_ms:${STARTUP_DELAY_MS} periodic_ms:${PERIODIC_MS}`)
    setImmediate(() => {
      settlePersistedUpdateTelemetry({ runningVersion: environment.appVersion, isVersionNewer, emit: track })
      settleForcedRestartLedger(environment.appVersion)
    })
  }

  getStatus(): UpdateStatus {
    return describeUpdate(this.#updates)
  }
  onStatus(listener: (status: UpdateStatus) => void): () => void {
    this.#events.on('status', listener)
    return () => void this.#events.off('status', listener)
  }

  checkForUpdates(source: CheckSource = 'manual'): Promise<CheckAnswer> {
    return checkForUpdates(this.#updates, source)
  }
  downloadUpdate(): Promise<Readonly<{ success: boolean }>> {
    return downloadUpdate(this.#updates)
  }
  installUpdate(source: InstallSource = 'user'): boolean {
    return installUpdate(this.#updates, source)
  }
  isInstalling(): boolean {
    return this.#updates.state.status.installing
  }
  openDownloadPage(entry?: DownloadPageEntry): Promise<true> {
    return openDownloadPage(this.#updates, entry)
  }

  /** The one that checks send at the moment. */
  getEffectiveChannel(): string {
    return channelOf(this.#updates)
  }
  async resolveEffectiveChannel(): Promise<string> {
    await resolveDogfoodGate(this.#updates)
    return this.getEffectiveChannel()
  }

  /** A download that the next user starts must not carry the session of the last one. */
  forgetSession(): void {
    refreshFeed(this.#updates)
  }

  /** The last step of the quit. What is staged is installed after it. */
  shutdown(): void {
    this.#startupTimer.cancel()
    this.#periodicTimer.cancel()
    this.#updates.retryTimer.cancel()
    this.#forcedRestart.disarm()
  }

  #startPeriodicTimer(): void {
    this.#periodicTimer.arm(PERIODIC_MS, () => {
      this.#startPeriodicTimer()
      void this.checkForUpdates('periodic')
    })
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
