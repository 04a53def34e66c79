// Decides what a failure means: for the user, for the next attempt and for the usage events. The updater reports most
// failures twice, as an event and as a rejected promise, in either order.

import { getLogger } from '#main/foundation/logger.ts'
import { messageOf } from '#shared/outside-values.ts'
import {
  noteDownloadFailure,
  REPORTED_LENGTH,
  rotateCacheBustOnHttpFailure,
  takeDiagnostics,
} from './download-failures.ts'
import {
  authDeclineCode,
  type DeclineCode,
  isCancellation,
  isNoUpdateMessage,
  isReadOnlyVolumeError,
  parseDownloadHttpStatus,
} from './failure-texts.ts'
import { abandonRestage } from './restage.ts'
import { resetRetryBudget, scheduleRetry } from './retries.ts'
import { offeredVersion } from './shown-status.ts'
import type { UpdateContext } from './update-context.ts'
import { finishDeferredInstall } from './update-install.ts'

const log = getLogger('main')

/** Handles an error event of the updater. The first rule that matches decides. */
export const handleUpdaterError = (updates: UpdateContext, error: Error, detail?: string): void => {
  const { isRestaging, status } = updates.state
  const text = error.message
  const declined = authDeclineCode(text, detail)
  // During a download the same response is a failure.
  if (isNoUpdateMessage(text) && status.checking) handleNoUpdate(updates)
  else if (isCancellation(error)) handleCancelledDownload(updates)
  else if (declined) handleAuthDeclined(updates, declined)
  else if (isRestaging) handleFailedRestage(updates, text)
  // Only on macOS can the application offer to move itself to a better place.
  else if (updates.location.canMove && isReadOnlyVolumeError(text)) handleReadOnlyVolume(updates, text)
  else handleFailedUpdate(updates, text)
}

/** Handles the failure of a download that the user has asked for. */
export const handleDownloadFailure = (updates: UpdateContext, error: unknown): void => {
  const text = messageOf(error)
  const declined = authDeclineCode(text)
  if (declined) {
    handleAuthDeclined(updates, declined)
    return
  }
  // A check has found a newer version, or the download had stopped. Both cases have been handled there.
  if (error instanceof Error && isCancellation(error)) return
  log.error('[Updater] Download failed', error)
  noteDownloadFailure(updates, text)
  showFailure(updates, text)
  scheduleRetry(updates, text)
}

/** Forgets earlier failures. Called when there is nothing new, or when a download is complete. */
export const noteUpToDate = (updates: UpdateContext): void => {
  resetRetryBudget(updates)
  updates.state.downloadFailureStreak = 0
  updates.state.isDownloadBlocked = false
}

/** Withdraws the offered version unless it is staged: a staged one can be installed whatever happens to a newer one. */
export const withdrawOffer = ({ state }: UpdateContext): void => {
  if (!state.status.downloaded) state.status.available = false
}

const handleNoUpdate = (updates: UpdateContext): void => {
  log.info('[Updater] No update available status:204')
  Object.assign(updates.state.status, {
    checking: false,
    downloading: false,
    available: false,
    error: undefined,
  })
  noteUpToDate(updates)
  updates.pushStatus()
}

const handleCancelledDownload = ({ pushStatus, state }: UpdateContext): void => {
  log.info('[Updater] Download cancelled reason:stale_target')
  Object.assign(state.status, { checking: false, downloading: false, progress: 0 })
  state.progressMilestone = 0
  pushStatus()
}

const handleReadOnlyVolume = (updates: UpdateContext, text: string): void => {
  const { location, pushStatus, state } = updates
  location.latchReadOnlyFromUpdaterError()
  log.error('[Updater] Update impossible from this location reason:read_only_volume', {
    message: text.slice(0, 160),
  })
  Object.assign(state.status, { checking: false, downloading: false, downloaded: false, error: undefined })
  withdrawOffer(updates)
  pushStatus()
}

const handleFailedUpdate = (updates: UpdateContext, text: string): void => {
  const { state, track } = updates
  const shown = text.slice(0, REPORTED_LENGTH)
  log.error('[Updater] Error', { message: shown })
  if (state.status.downloading || state.isDownloadFailureCounted) noteDownloadFailure(updates, text)
  else track('update_check_failed', { error: shown })
  state.status.checking = false
  showFailure(updates, shown)
  scheduleRetry(updates, text)
}

const showFailure = (updates: UpdateContext, text: string): void => {
  const { pushStatus, state } = updates
  const { status } = state
  status.downloading = false
  status.error = text
  withdrawOffer(updates)
  // The offer to install by hand is shown only with a version and without an error.
  if (state.isDownloadBlocked) Object.assign(status, { available: true, error: undefined })
  pushStatus()
}

const handleFailedRestage = (updates: UpdateContext, text: string): void => {
  const { pushStatus, state, track } = updates
  const failedVersion = state.status.version
  abandonRestage(updates)
  state.status.checking = false
  log.warn('[Updater] Silent restage failed', { message: text.slice(0, REPORTED_LENGTH) })
  const httpStatus = parseDownloadHttpStatus(text)
  const diagnostics = takeDiagnostics(updates, httpStatus)
  track('update_stale_restage_failed', {
    error: text.slice(0, REPORTED_LENGTH),
    http_status: httpStatus ?? 0,
    cache_bust: state.cacheBustCount,
    ...diagnostics,
  })
  rotateCacheBustOnHttpFailure(updates, httpStatus, diagnostics, failedVersion)
  const isInstalling = finishDeferredInstall(
    updates,
    'Restage failed with deferred install — installing staged',
    'warn',
  )
  if (!isInstalling) pushStatus()
}

/**
 * Handles a refused prompt for an administrator. That is the user's decision and no failure, so it is not tried again.
 */
const handleAuthDeclined = (updates: UpdateContext, code: DeclineCode): void => {
  const { pushStatus, state, track, updater } = updates
  const { status } = state
  const version = offeredVersion(state)
  const isKnown =
    state.hasRefusedAdministrator && state.declined?.version === version && state.declined?.code === code
  state.hasRefusedAdministrator = true
  updater.downloadsAutomatically = false
  state.declined = { version, code }
  if (!isKnown) {
    log.warn(
      `[Updater] Staging authorization declined version:${version ?? 'unknown'} code:${code} ` +
        '— waiting for an explicit user action',
    )
    track('update_auth_declined', { version: version ?? '', code })
  }
  if (state.isRestaging) abandonRestage(updates)
  else {
    Object.assign(status, { available: true, downloaded: false, progress: 0 })
    state.progressMilestone = 0
    state.stagedVersion = undefined
  }
  Object.assign(status, { checking: false, downloading: false, error: undefined })
  pushStatus()
}
