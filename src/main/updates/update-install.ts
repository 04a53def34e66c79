// Ends the application so that the staged version replaces it. The next start reports whether that worked, unless the
// quit itself fails.

import { setImmediate as nextTurn } from 'node:timers/promises'
import { getLogger } from '#main/foundation/logger.ts'
import type { DownloadPageEntry } from '#shared/bridge/update.ts'
import { messageOf } from '#shared/outside-values.ts'
import { classifyInstallError, isReadOnlyVolumeError } from './failure-texts.ts'
import { findReinstallReason } from './install-permission.ts'
import { ensureInstallerRuns, findMissingBundle, withdrawInstallOrder } from './mac-installer.ts'
import { abandonRestage } from './restage.ts'
import { offeredVersion } from './shown-status.ts'
import type { UpdateContext } from './update-context.ts'
import { clearInstallMarkerSync, recordInstallMarkerSync } from './update-marker.ts'
import type { InstallSource, UpdateState } from './update-types.ts'

const DOWNLOAD_PAGE = '/vedovud?from=vedovud_desktop_reinstall'
const QUIT_LIMIT_MS = 35_000

const log = getLogger('main')

/** Returns whether an installation has begun, or will begin once a newer version is staged. */
export const installUpdate = (updates: UpdateContext, source: InstallSource = 'user'): boolean => {
  const { pushStatus, state, system } = updates
  const { status } = state
  if (status.installing) {
    log.warn('[Updater] installUpdate already in progress — ignoring duplicate click')
    return false
  }
  if (!status.downloaded && state.stagedVersion === undefined) {
    log.warn('[Updater] installUpdate called but nothing downloaded')
    return false
  }
  // On Windows the newer installer is already overwriting the staged one.
  if (state.isRestaging && system.platform === 'win32') {
    log.info('[Updater] Install requested mid-restage — deferring until new installer staged', {
      stagedVersion: state.stagedVersion,
    })
    state.installsAfterRestage = true
    state.installSource = source
    status.installing = true
    status.error = undefined
    pushStatus()
    return true
  }
  if (system.platform === 'darwin' && restageIfBundleIsGone(updates)) return false
  beginInstall(updates, versionToInstall(state), source)
  return true
}

const versionToInstall = (state: UpdateState): string => offeredVersion(state) ?? 'unknown'

/**
 * Begins an installation that has waited for the end of a restage, successful or not. Returns false when there is none.
 */
export const finishDeferredInstall = (
  updates: UpdateContext,
  reason: string,
  level: 'info' | 'warn' = 'info',
): boolean => {
  const { state } = updates
  if (!state.installsAfterRestage) return false
  state.installsAfterRestage = false
  const version = versionToInstall(state)
  log[level](`[Updater] ${reason}`, { version })
  beginInstall(updates, version, state.installSource)
  return true
}

const beginInstall = (updates: UpdateContext, version: string, source: InstallSource): void => {
  const { clock, forcedRestart, pushStatus, state, track } = updates
  // Otherwise a newer version that is complete by then would be installed, and not the one that is reported.
  if (state.isRestaging) abandonRestage(updates)
  forcedRestart.disarm()
  state.installSource = source
  log.info('[Updater] Quitting to install', { version, source })
  track('update_install_confirmed', { version, source })
  recordInstallMarkerSync(version, clock.now(), source)
  state.status.installing = true
  state.status.error = undefined
  pushStatus()
  void quitAndInstall(updates, version)
}

/** The windows are told about the installation and save their drafts before it begins. */
const quitAndInstall = async (updates: UpdateContext, version: string): Promise<void> => {
  const { mayEnd, clock, environment, system, updater } = updates
  try {
    if (!(await mayEnd())) return cancelInstall(updates)
  } catch (error) {
    log.warn('[Updater] Before-install hook failed', { reason: error })
  }
  await nextTurn()
  try {
    updater.quitAndInstall({ isSilent: system.platform !== 'win32', startsAgain: true })
  } catch (error) {
    return handleFailedQuit(updates, version, messageOf(error))
  }
  log.info('[Updater] quitAndInstall() returned')
  clock.startTimer(QUIT_LIMIT_MS, () => {
    log.warn('[Updater] Process still alive 35s after quitAndInstall, forcing exit')
    system.exit()
  })
  if (system.platform !== 'darwin') return
  try {
    ensureInstallerRuns(system, environment.bundleId)
  } catch (error) {
    log.warn('[Updater] post-quit ShipIt poll threw (quit already in flight)', { reason: error })
  }
}

/** Reports the failure now, because no next start will do so. */
const handleFailedQuit = (updates: UpdateContext, version: string, text: string): void => {
  const { environment, location, state, track } = updates
  const { status } = state
  const isReadOnly = location.canMove && isReadOnlyVolumeError(text)
  log.error('[Updater] quitAndInstall failed', { reason: text })
  if (isReadOnly) location.latchReadOnlyFromUpdaterError()
  const errorClass = classifyInstallError(text)
  track('update_install_failed', {
    target_version: version,
    running_version: environment.appVersion,
    reason: isReadOnly ? 'read_only_volume' : 'quit_failed',
    age_days: 0,
    source: state.installSource,
    error_class: errorClass,
  })
  if (errorClass === 'installer_missing') {
    removeInstallMarker()
    stageAnew(updates, text)
    return
  }
  status.error = isReadOnly ? undefined : text
  if (isReadOnly) {
    status.downloaded = false
    state.stagedVersion = undefined
  }
  cancelInstall(updates)
}

/** Lets the application go on, with the version still ready. */
const cancelInstall = ({ forcedRestart, pushStatus, state }: UpdateContext): void => {
  removeInstallMarker()
  state.status.installing = false
  pushStatus()
  if (state.stagedVersion !== undefined) forcedRestart.arm(state.stagedVersion)
}

const removeInstallMarker = (): void => {
  try {
    clearInstallMarkerSync()
  } catch (error) {
    log.warn('[Updater] The install marker stays', { reason: error })
  }
}

/**
 * Downloads the staged version again if its files are gone. Quitting to install it would only bring the old version
 * back.
 */
const restageIfBundleIsGone = (updates: UpdateContext): boolean => {
  const { environment, state, system, track } = updates
  const bundle = findMissingBundle(system, environment.bundleId)
  if (bundle === undefined) return false
  const { stagedVersion } = state
  log.error(
    `[Updater] Staged bundle missing update_bundle:${bundle} staged_version:${stagedVersion ?? 'unknown'} ` +
      '— resetting and re-staging',
  )
  track('update_staged_bundle_missing', { version: stagedVersion ?? '' })
  withdrawInstallOrder(system, environment.bundleId)
  stageAnew(updates, 'staged update bundle missing')
  return true
}

/**
 * Starts again without the staged version, which is gone from the disk: every further attempt to install it would fail.
 */
const stageAnew = (updates: UpdateContext, error: string): void => {
  const { checkAgain, pushStatus, state } = updates
  // A newer version that is downloading has none to fall back on any more.
  if (state.isRestaging) abandonRestage(updates)
  state.stagedVersion = undefined
  state.progressMilestone = 0
  Object.assign(state.status, {
    downloaded: false,
    available: false,
    downloading: false,
    installing: false,
    progress: 0,
    error,
  })
  pushStatus()
  void checkAgain('manual')
}

/** Opens the download page, for users whose application cannot replace itself. */
export const openDownloadPage = async (updates: UpdateContext, entry?: DownloadPageEntry): Promise<true> => {
  const { environment, openAddress, track } = updates
  const address = environment.getURL(DOWNLOAD_PAGE)
  log.info('[Updater] Opening download page', { host: new URL(address).host, entry: entry ?? 'unknown' })
  track('update_reinstall_page_opened', {
    entry: entry ?? 'unknown',
    reason: findReinstallReason(updates) ?? 'unknown',
  })
  await openAddress(address)
  return true
}
