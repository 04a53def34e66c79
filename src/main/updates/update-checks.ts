// Asks whether there is a newer version. The updater reports what it finds through its events.

import { isRecent } from '#main/foundation/clock.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { messageOf } from '#shared/outside-values.ts'
import { isNoUpdateMessage } from './failure-texts.ts'
import { applyAutoDownloadGate, isAuthRequired, probeInstallPermission } from './install-permission.ts'
import { abandonRestage, cancelDownload } from './restage.ts'
import { resetRetryBudget } from './retries.ts'
import { offeredVersion } from './shown-status.ts'
import type { UpdateContext } from './update-context.ts'
import { handleDownloadFailure, withdrawOffer } from './update-failures.ts'
import { probeFeedVersion, refreshFeed, resolveDogfoodGate } from './update-feed.ts'
import { finishDeferredInstall } from './update-install.ts'
import type { CheckAnswer, CheckSource } from './update-types.ts'
import { isVersionNewer } from './versions.ts'

/**
 * Past this age a check that still counts as running no longer holds up the next one; see
 * isChecking.
 */
const STUCK_CHECK_MS = 2 * 60_000
const SILENT_DOWNLOAD_MS = 10 * 60_000

const log = getLogger('main')

/** Looks for a newer version. Returns what is already known if there is no reason to ask again. */
export const checkForUpdates = async (
  updates: UpdateContext,
  source: CheckSource = 'manual',
): Promise<CheckAnswer> => {
  const { state } = updates
  // A retry never resets the budget, since scheduleRetry picks its delay by the attempts counted
  // so far: after two attempts the next delay is five minutes, and a reset would bring back 30
  // seconds each time.
  const isNewStart = source === 'periodic' && state.repeatingFailureVersion === undefined
  if (source === 'manual' || isNewStart) resetRetryBudget(updates)
  await resolveDogfoodGate(updates)
  probeInstallPermission(updates)

  // Copied before the steps below change the status, so a check that ends early or is superseded
  // answers with what was known at its start.
  const known = { available: state.status.available, version: state.status.version }
  if (isChecking(updates)) return known
  endSilentDownload(updates)
  // Read only after endSilentDownload, which may just have cleared the downloading flag. The
  // updater is then asked directly, without the detour through prepareForNewer.
  const { downloaded, downloading } = state.status
  const isWanted = !(downloading || downloaded || state.isRestaging) || (await prepareForNewer(updates))
  return isWanted ? askUpdater(updates, known) : known
}

/**
 * Not a pure query: it clears the flag of a stuck check so that a new one can begin. If the stuck
 * check answers after that, askUpdater discards the answer by its generation.
 */
const isChecking = ({ clock, state }: UpdateContext): boolean => {
  if (!state.status.checking) return false
  if (isRecent(state.checkStartedAtMs, clock.now(), STUCK_CHECK_MS)) return true
  const stuckMs = clock.now() - state.checkStartedAtMs
  log.warn(`[Updater] Previous check stuck stuck_ms:${stuckMs} — abandoning it`)
  state.status.checking = false
  return false
}

const endSilentDownload = (updates: UpdateContext): void => {
  const { clock, pushStatus, state, track } = updates
  const { downloaded, downloading } = state.status
  // A restage is left out because it has its own activity time and must fall back to the staged
  // version, which endSilentRestage does.
  if (!downloading || downloaded || state.isRestaging) return
  if (isRecent(state.downloadActivityAtMs, clock.now(), SILENT_DOWNLOAD_MS)) return
  const idleMs = clock.now() - state.downloadActivityAtMs
  log.warn('[Updater] Download stuck', { idleMs })
  track('update_download_stuck', { idle_ms: idleMs })
  cancelDownload(updates)
  withdrawOffer(updates)
  pushStatus()
}

/**
 * Prepares to replace the version that downloads or lies ready. Returns whether there is a newer one to download now.
 */
const prepareForNewer = async (updates: UpdateContext): Promise<boolean> => {
  const { clock, state, track } = updates
  if (state.isRestaging && !endSilentRestage(updates)) return false
  // The staged version takes precedence over the one in the status, so the feed is compared with
  // what would be installed now.
  const held = offeredVersion(state) ?? ''
  const generation = state.checkGeneration
  const newest = await probeFeedVersion(updates)
  if (newest === undefined || !isVersionNewer(newest, held)) return false
  // Another check has begun meanwhile.
  if (generation !== state.checkGeneration) return false

  // The gate in askUpdater would turn automatic downloads off, so a restage begun here would get
  // no download. What is held stays as it is.
  if (isAuthRequired(state)) {
    log.info(`[Updater] Feed moved held:${held} feed:${newest} — skipping silent restage auth_required:true`)
    return false
  }
  if (state.stagedVersion !== undefined) {
    log.info(`[Updater] Staged installer stale staged:${held} feed:${newest} — restaging silently`)
    track('update_stale_restage_started', { staged_version: state.stagedVersion, feed_version: newest })
    state.isRestaging = true
    // Must be set together with isRestaging. With an old time left over, the next check would take
    // the new restage for a stuck one.
    state.restageActivityAtMs = clock.now()
    return true
  }
  // The download may have ended while the feed was asked, and then there is nothing to cancel.
  if (!state.status.downloading) return true
  // Without its handle the running download cannot be stopped, so it goes on rather than getting a
  // second one beside it.
  if (!state.download) {
    log.warn('[Updater] Download target stale but no cancellation token', { downloading: held, feed: newest })
    return false
  }
  log.info(`[Updater] Download target stale downloading:${held} feed:${newest} — switching`)
  track('update_download_switched', { from_version: held, to_version: newest })
  cancelDownload(updates)
  return true
}

/**
 * Gives up a restage that has stopped. Returns false while it still goes on, and when the user has waited for its end.
 */
const endSilentRestage = (updates: UpdateContext): boolean => {
  const { clock, state, track } = updates
  if (isRecent(state.restageActivityAtMs, clock.now(), SILENT_DOWNLOAD_MS)) return false
  const idleMs = clock.now() - state.restageActivityAtMs
  log.warn('[Updater] Silent restage stuck', { idleMs })
  track('update_stale_restage_failed', { error: 'stuck', idle_ms: idleMs })
  abandonRestage(updates)
  // abandonRestage has to come first, because it marks the staged version as downloaded again. If
  // a deferred installation then takes that version, no newer download may be prepared.
  return !finishDeferredInstall(updates, 'Stuck restage with deferred install — installing staged')
}

const askUpdater = async (updates: UpdateContext, known: CheckAnswer): Promise<CheckAnswer> => {
  const { clock, state, updater } = updates
  state.checkGeneration += 1
  const generation = state.checkGeneration
  // Has to precede the check, because the updater may start a download by itself as soon as it
  // finds a version.
  applyAutoDownloadGate(updates)
  refreshFeed(updates)
  state.checkStartedAtMs = clock.now()
  let version: string | undefined
  try {
    const found = await updater.check()
    // If check 4 got stuck and check 5 has begun, the late answer of 4 sees 5 here and leaves the
    // state alone. Otherwise its download handle would replace the newer one.
    if (generation !== state.checkGeneration) {
      log.info('[Updater] Discarding superseded check completion', { generation })
      return known
    }
    // Stored before the test below, because abandonRestage cancels through this handle.
    state.download = found.download
    version = found.version
    if (state.status.installing && !state.installsAfterRestage) {
      // The user did not wait for the answer, and keeps what was on offer.
      abandonRestage(updates)
      updates.pushStatus()
      return known
    }
  } catch (error) {
    // The updater can report the lack of an update as an error. The version stays undefined both
    // then and after a real failure, so the restage is ended in either case.
    if (isNoUpdateMessage(messageOf(error))) log.info('[Updater] No update available status:204')
    else log.error('[Updater] Check failed', error)
  }
  // The generation is compared again because a superseded check that throws skips the comparison
  // above.
  if (version === undefined && generation === state.checkGeneration) endIdleRestage(updates)
  return version === undefined ? { available: false } : { available: state.status.available, version }
}

/** Ends a restage for which the check has found no newer version. */
const endIdleRestage = (updates: UpdateContext): void => {
  // If the restage stayed open with nothing to download, forcedRestartBlocker would go on
  // answering 'restaging' although the staged version is ready.
  const { checking, downloading } = updates.state.status
  if (!updates.state.isRestaging || checking || downloading) return
  abandonRestage(updates)
  finishDeferredInstall(updates, 'Nothing newer for a deferred install — installing staged')
}

/** Starts the download that the user has asked for. No other one may lead to a prompt for an administrator. */
export const downloadUpdate = async (updates: UpdateContext): Promise<Readonly<{ success: boolean }>> => {
  const { clock, pushStatus, state, updater } = updates
  const { status } = state
  // A version that is already downloaded counts as success, and having nothing on offer as
  // failure.
  if (!status.available || status.downloaded) return { success: status.downloaded }
  if (status.downloading) return { success: false }
  state.declined = undefined
  // Set before the wait, so that a second request returns above instead of starting another
  // download. The activity time is renewed with it, or endSilentDownload could end this download
  // by an old time.
  status.downloading = true
  state.downloadActivityAtMs = clock.now()
  pushStatus()
  try {
    await updater.download()
    return { success: true }
  } catch (error) {
    handleDownloadFailure(updates, error)
    return { success: false }
  }
}
