// What a failure means: for what the user sees, for the next attempt, and for what is reported. The updater tells most
// of them twice, as an event and as a rejected promise, in either order.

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

/** The first rule that fits decides. */
export const handleUpdaterError = (updates: UpdateContext, error: Error, detail?: string): void => {
  const { isRestaging, status } = updates.state
  const text = error.message
  const declined = authDeclineCode(text, detail)
  // Of a download the same answer is a failure.
  if (isNoUpdateMessage(text) && status.checking) nothingNew(updates)
  else if (isCancellation(error)) downloadCancelled(updates)
  else if (declined) handleAuthDeclined(updates, declined)
  else if (isRestaging) restageFailed(updates, text)
  // Elsewhere there is no better place to offer.
  else if (updates.location.canMove && isReadOnlyVolumeError(text)) updateImpossible(updates, text)
  else updateFailed(updates, text)
}

/** Of a download that the user asked for. */
export const handleDownloadFailure = (updates: UpdateContext, error: unknown): void => {
  const text = messageOf(error)
  const declined = authDeclineCode(text)
  if (declined) {
    handleAuthDeclined(updates, declined)
    return
  }
  // A check has found a newer version, or the download stood still. Both have had their consequences.
  if (error instanceof Error && isCancellation(error)) return
  log.error('[Updater] Download failed', error)
  noteDownloadFailure(updates, text)
  showFailure(updates, text)
  scheduleRetry(updates, text)
}

/** There is nothing new, or it is there. */
export const noteUpToDate = (updates: UpdateContext): void => {
  resetRetryBudget(updates)
  updates.state.downloadFailureStreak = 0
  updates.state.isDownloadBlocked = false
}

/** What is staged can be installed whatever happens to a newer version. */
export const withdrawOffer = ({ state }: UpdateContext): void => {
  if (!state.status.downloaded) state.status.available = false
}

const nothingNew = (updates: UpdateContext): void => {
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

const downloadCancelled = ({ pushStatus, state }: UpdateContext): void => {
  log.info('[Updater] Download cancelled reason:stale_target')
  Object.assign(state.status, { checking: false, downloading: false, progress: 0 })
  state.progressMilestone = 0
  pushStatus()
}

const updateImpossible = (updates: UpdateContext, text: string): void => {
  const { location, pushStatus, state } = updates
  location.latchReadOnlyFromUpdaterError()
  log.error('[Updater] Update impossible from this location reason:read_only_volume', {
    message: text.slice(0, 160),
  })
  Object.assign(state.status, { checking: false, downloading: false, downloaded: false, error: undefined })
  withdrawOffer(updates)
  pushStatus()
}

const updateFailed = (updates: UpdateContext, text: string): void => {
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
  // The offer to install by hand shows only beside an offered version and without an error.
  if (state.isDownloadBlocked) Object.assign(status, { available: true, error: undefined })
  pushStatus()
}

const restageFailed = (updates: UpdateContext, text: string): void => {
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

/** The user's answer, and no fault: asking again by itself would only raise the same prompt. */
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
