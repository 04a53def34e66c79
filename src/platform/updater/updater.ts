// Finds new versions of the application, prepares them beside the one that runs, and installs them by one rename.

import { EventEmitter } from 'node:events'
import { askForRestart } from '../process/restart-mark.ts'
import { makeCurrent, readCurrentVersion, removeLeftovers } from '../process/version-folders.ts'
import { findInstallation as findOwnInstallation } from './find-installation.ts'
import { type OfferedRelease, readReleaseFeed } from './release-feed.ts'
import { isSignedRelease } from './signed-release.ts'
import { stageVersion } from './staging.ts'
import { requestUpdate } from './update-requests.ts'
import { DownloadCancelledError, failureOf, UnfitReleaseError, UpdaterError } from './updater-errors.ts'
import type { FeedProvider, Installation, Updater, UpdaterEvents, UpdaterOptions } from './updater-types.ts'

/**
 * The provider stays with the release it delivered, so a later call of setFeed does not change
 * where this release is downloaded from.
 */
type Offer = Readonly<{ installation: Installation; release: OfferedRelease; provider: FeedProvider }>
/**
 * Downloads are told apart by object identity, not by version, because the same version can be
 * downloaded twice in a row.
 */
type Download = Readonly<{ version: string; end: AbortController }>
type Staged = Readonly<{ installation: Installation; version: string }>

/**
 * Limits the request for the feed. The archive is fetched with the signal of its own download,
 * which has no time limit here.
 */
const FEED_LIMIT_MS = 60_000
const REPORT_EVERY_MS = 500

export const openUpdater = (options: UpdaterOptions): Updater => {
  const { channel, isVersionNewer, lifecycle, log, userDataFolder } = options
  const findInstallation = options.findInstallation ?? findOwnInstallation
  const events = new EventEmitter<UpdaterEvents>()
  let feed: FeedProvider | undefined
  let offer: Offer | undefined
  let running: Download | undefined
  let staged: Staged | undefined
  /**
   * Releases that do not run here, by the digest of their archive. Otherwise every check would download them again,
   * until the next release.
   */
  const unfitReleases = new Map<string, UnfitReleaseError>()

  // Node's EventEmitter throws when 'error' is emitted and nobody listens, so an event without
  // listeners is dropped here.
  const emit = <Name extends keyof UpdaterEvents>(name: Name, ...details: UpdaterEvents[Name]): void => {
    if (events.listenerCount(name) > 0) events.emit(name, ...(details as never))
  }

  // Logs and announces the error, then hands it back, so that a caller can write "throw fail(...)"
  // and its own promise rejects with the same error.
  const fail = (error: UpdaterError): UpdaterError => {
    log.error(error.message, error.cause)
    emit('error', error)
    return error
  }

  // The cookie origin is that of the feed even when the address is an archive on another host. The
  // headers are read at each request, so a change to requestHeaders counts from the next one.
  const request = (address: string, provider: FeedProvider, signal: AbortSignal) => {
    const cookieOrigin = new URL(provider.url).origin
    const settings = { address, cookieOrigin, headers: updater.requestHeaders, signal }
    return requestUpdate(settings, options.sendRequest, response => emit('responseReceived', response))
  }

  const readFeed = async (provider: FeedProvider): Promise<OfferedRelease> => {
    // The parts are joined as they are, so the provider's url has to end with a slash: with the
    // channel "beta", the name "beta.yml" follows it directly.
    const address = `${provider.url}${channel}.yml`
    const response = await request(address, provider, AbortSignal.timeout(FEED_LIMIT_MS))
    return readReleaseFeed(await response.text(), address)
  }

  const cancelDownload = () => {
    const download = running
    if (!download) return
    // Must come before the abort and the events: download() recognises a cancelled run by finding
    // that "running" is no longer its own object.
    running = undefined
    download.end.abort()
    emit('downloadCancelled', download.version)
    emit('error', new DownloadCancelledError())
  }

  const stage = async ({ installation, release, provider }: Offer, signal: AbortSignal): Promise<void> => {
    const { version, signature, file } = release
    // Comes before the first request for the archive, so an update that fails the check costs no
    // download.
    if (!isSignedRelease({ channel, version, ...file }, signature, installation.updateKey))
      throw new UpdaterError('The update is not signed by the maker of this application')
    const known = unfitReleases.get(file.sha512)
    if (known) throw known
    // These values let the first report through: no percentage equals -1, and any time is long
    // enough after minus infinity.
    let [lastPercent, lastReportMs] = [-1, Number.NEGATIVE_INFINITY]
    await stageVersion({
      installation,
      version,
      file,
      signal,
      openArchive: async () => {
        // When the provider resolves to an empty list, the file of the release itself is the
        // default. Just the url is taken from the result; size and digest remain those of the
        // release.
        const [{ url } = file] = provider.resolveFiles([file])
        const { body } = await request(url, provider, signal)
        if (!body) throw new UpdaterError('The download is empty')
        return body
      },
      onProgress: transferredBytes => {
        const percent = Math.floor((transferredBytes / file.size) * 100)
        // After a report of 12 percent, 13 percent 200 ms later is dropped and 15 percent after
        // 600 ms is sent. 100 percent does not wait, and the comparison with the last percentage
        // keeps it from being repeated.
        const isSoon = performance.now() - lastReportMs < REPORT_EVERY_MS && percent < 100
        if (isSoon || percent === lastPercent) return
        lastPercent = percent
        lastReportMs = performance.now()
        emit('downloadProgress', { percent, transferredBytes, totalBytes: file.size })
      },
    }).catch((error: unknown) => {
      // Other failures, such as a broken connection, are not remembered, so the next attempt
      // downloads again.
      if (error instanceof UnfitReleaseError) unfitReleases.set(file.sha512, error)
      throw error
    })
  }

  const install = ({ installation: { folder }, version }: Staged) => {
    const current = readCurrentVersion(folder)
    // A newer version may have been installed by the user, or by another process of the application.
    const isOutdated = isVersionNewer(current, version)
    if (!isOutdated) makeCurrent(folder, version)
    log.info('Installed', { version: isOutdated ? current : version })
  }

  const updater: Updater = {
    downloadsAutomatically: true,
    installsOnQuit: true,
    usesDevelopmentConfiguration: false,
    requestHeaders: {},

    setFeed: provider => {
      feed = provider
    },
    on: (name, listener) => {
      events.on(name, listener as never)
      return () => void events.off(name, listener as never)
    },

    async check() {
      emit('checkStarted')
      // Kept before the first await, so that the feed which is read and the one stored in the
      // offer are the same even if setFeed is called meanwhile.
      const provider = feed
      const installation = findInstallation(updater.usesDevelopmentConfiguration)
      if (!installation?.updateKey || !provider) {
        log.info('This build does not update itself')
        emit('upToDate', options.version)
        return {}
      }
      const release = await readFeed(provider).catch(error => {
        throw fail(failureOf('The update feed cannot be read', error))
      })
      const { version } = release
      if (!isVersionNewer(version, options.version)) {
        emit('upToDate', version)
        return {}
      }
      // Also needed when downloads are not automatic: a download of the previous offer would
      // otherwise go on and stage the older version.
      cancelDownload()
      offer = { installation, release, provider }
      emit('updateAvailable', version)
      // A failure is reported by an event.
      if (updater.downloadsAutomatically) void updater.download().catch(() => undefined)
      return {
        version,
        download: {
          cancel: () => {
            // The handle of an earlier check leaves the download of another version alone.
            if (running?.version === version) cancelDownload()
          },
        },
      }
    },

    async download() {
      if (!offer) throw new UpdaterError('There is no update to download')
      // A second call replaces the first, whose promise then rejects with DownloadCancelledError.
      cancelDownload()
      const { installation, release } = offer
      const { version } = release
      const download: Download = { version, end: new AbortController() }
      running = download
      try {
        await stage(offer, download.end.signal)
      } catch (error) {
        // The cancellation has already been announced by cancelDownload, so the error caused by
        // the abort is neither logged nor emitted again.
        if (running !== download) throw new DownloadCancelledError()
        running = undefined
        throw fail(failureOf('The update cannot be prepared', error))
      }
      // A cancellation can also arrive when staging no longer reacts to the signal. The finished
      // version is then not taken over.
      if (running !== download) throw new DownloadCancelledError()
      running = undefined
      // Replaced on success alone: if a newer download fails, the version staged before it can
      // still be installed.
      staged = { installation, version }
      emit('updateStaged', version)
    },

    // Failures go to the caller without an event, and the application keeps running. The restart
    // is asked for after the installation, so a failed one leaves no request behind.
    quitAndInstall({ startsAgain }) {
      if (!staged) throw new UpdaterError('There is no update to install')
      try {
        install(staged)
        if (startsAgain) askForRestart(userDataFolder)
      } catch (error) {
        throw failureOf('The update cannot be installed', error)
      }
      // The user has asked for this version. A newer one that is ready only now waits for its turn.
      updater.installsOnQuit = false
      void lifecycle.quit()
    },
  }

  lifecycle.beforeQuit(() => {
    if (staged && updater.installsOnQuit) install(staged)
  })
  // Cleans up once at the start, for the real installation and not the development one. The
  // updater is returned without waiting for it.
  const installation = findInstallation(false)
  if (installation)
    removeLeftovers(installation.folder, options.version, isVersionNewer).catch(error =>
      log.warn('Old versions cannot be removed', error),
    )
  return updater
}
