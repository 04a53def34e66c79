/*
 * Turns the updater's events into changes of the shared update state, log lines and tracked
 * events. A check leads from `checkStarted` to `updateAvailable` or `upToDate`; progress events
 * follow an offer, and `updateStaged` closes the download. The handlers that change the status
 * finish their writes before they call `pushStatus`, so listeners get a consistent picture.
 * Staging also ends a restage and may start an installation that was waiting for it.
 */
import { getLogger } from '#main/foundation/logger.ts'
import { taggedLog } from '#main/foundation/tagged-log.ts'
import type { DownloadProgress } from '#platform/updater/updater-types.ts'
import type { Log } from '#shared/types/log.ts'
import { pickDiagnosticHeaders } from './download-failures.ts'
import { isNoUpdateMessage } from './failure-texts.ts'
import { resetRetryBudget } from './retries.ts'
import type { UpdateContext } from './update-context.ts'
import { handleUpdaterError, noteUpToDate } from './update-failures.ts'
import { finishDeferredInstall } from './update-install.ts'

const BYTES_PER_MIB = 2 ** 20

const log = getLogger('main')

/** Updates the state when the updater reports an event. */
export const followUpdater = (updates: UpdateContext): void => {
  const { state, updater } = updates
  updater.on('checkStarted', () => checkStarted(updates))
  updater.on('updateAvailable', version => updateAvailable(updates, version))
  updater.on('downloadProgress', progress => downloadProgressed(updates, progress))
  updater.on('updateStaged', version => updateStaged(updates, version))
  updater.on('upToDate', version => {
    log.info('[Updater] Up to date', { version })
    Object.assign(state.status, { checking: false, available: false })
    noteUpToDate(updates)
    updates.pushStatus()
  })
  updater.on('downloadCancelled', version => log.info('[Updater] Download cancelled', { version }))
  updater.on('error', (error, detail) => handleUpdaterError(updates, error, detail))
  updater.on('responseReceived', ({ status, headers }) => {
    // Successful responses leave the stored headers alone, so those of the last failure stay
    // available to whoever judges it later.
    if (status >= 400) state.errorResponseHeaders = pickDiagnosticHeaders(headers)
  })
}

/** Logs the updater's own lines. The updater calls it an error when there is no new version: that becomes an info line. */
export const logOfUpdater = (): Log => {
  const own = taggedLog('[AutoUpdater]', log)
  return {
    ...own,
    // Has to follow the spread, which would otherwise put the tagged `error` back. A matching line
    // goes to `log` itself, with the tag written out and without its details.
    error: (line, ...details) =>
      isNoUpdateMessage(line)
        ? log.info('[AutoUpdater] No update available (204)')
        : own.error(line, ...details),
  }
}

const noteRestageActivity = ({ clock, state }: UpdateContext): void => {
  if (state.isRestaging) state.restageActivityAtMs = clock.now()
}

const checkStarted = (updates: UpdateContext): void => {
  const { environment, pushStatus, state, track } = updates
  log.info('[Updater] Checking', { currentVersion: environment.appVersion })
  track('update_check_performed', { current_version: environment.appVersion })
  noteRestageActivity(updates)
  state.status.checking = true
  state.status.error = undefined
  // A new check may fail anew, and that failure has to count once more.
  state.isDownloadFailureCounted = false
  pushStatus()
}

const updateAvailable = (updates: UpdateContext, version: string): void => {
  const { clock, environment, pushStatus, state, track, updater } = updates
  log.info('[Updater] Available', { version, current: environment.appVersion })
  track('update_available', { version })
  // The failure belongs to one version. If 1.1.0 kept failing and 1.2.0 is offered, the cache
  // token, its count and the retry budget start afresh; another offer of 1.1.0 keeps them. An
  // empty text, for an unknown version, differs from a named one and is cleared too.
  if (state.repeatingFailureVersion !== undefined && state.repeatingFailureVersion !== version) {
    state.repeatingFailureVersion = undefined
    state.cacheBustToken = undefined
    state.cacheBustCount = 0
    resetRetryBudget(updates)
  }
  noteRestageActivity(updates)
  // A refusal holds only for the version that was declined.
  if (state.declined?.version !== version) state.declined = undefined
  state.progressMilestone = 0
  const downloading = updater.downloadsAutomatically
  // Gives the download a time of last activity before its first progress event.
  if (downloading) state.downloadActivityAtMs = clock.now()
  Object.assign(state.status, { checking: false, available: true, version, progress: 0, downloading })
  pushStatus()
}

const downloadProgressed = (updates: UpdateContext, progress: DownloadProgress): void => {
  const { clock, pushStatus, state, track } = updates
  const percent = Math.round(progress.percent)
  const [transferred, total] = [progress.transferredBytes, progress.totalBytes].map(bytes =>
    (bytes / BYTES_PER_MIB).toFixed(1),
  )
  log.info('[Updater] Progress', { percent, transferredMb: transferred, totalMb: total })
  noteRestageActivity(updates)
  state.downloadActivityAtMs = clock.now()
  Object.assign(state.status, { downloading: true, progress: percent, error: undefined })
  // Takes the highest step reached: 80 gives 75, and 10 gives 0. A jump from 20 to 80 therefore
  // reports 75 alone, and a percentage that falls back reports nothing again.
  const milestone = ([100, 75, 50, 25] as const).find(step => percent >= step) ?? 0
  if (milestone > state.progressMilestone) {
    state.progressMilestone = milestone
    track('update_download_progress', { percent: milestone, version: state.status.version ?? '' })
  }
  pushStatus()
}

const updateStaged = (updates: UpdateContext, version: string): void => {
  const { forcedRestart, pushStatus, state, track } = updates
  log.info('[Updater] Downloaded', { version })
  track('update_downloaded', { version, cache_bust: state.cacheBustCount })
  noteUpToDate(updates)
  // Both values are read before the lines below overwrite them.
  const superseded = state.stagedVersion ?? ''
  const wasRestaging = state.isRestaging
  state.isRestaging = false
  state.stagedVersion = version
  Object.assign(state.status, { downloading: false, downloaded: true, available: true, version })
  Object.assign(state.status, { progress: 100, error: undefined })
  if (wasRestaging) {
    log.info('[Updater] Silent restage complete', { version, supersededVersion: superseded })
    track('update_stale_restage_succeeded', { version, superseded_version: superseded })
  }
  pushStatus()
  forcedRestart.arm(version)
  // Comes last because an installation ends the application: by then the new version is recorded
  // and the status is pushed.
  finishDeferredInstall(updates, 'Resuming deferred install')
}
