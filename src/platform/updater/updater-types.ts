// The contract between the application and the part that finds, downloads and installs new versions.

import type { Response } from 'undici'
import type { Log } from '#shared/types/log.ts'
import type { Lifecycle } from '../process/lifecycle.ts'
import type { IsVersionNewer } from '../process/version-folders.ts'

export type DownloadProgress = Readonly<{ percent: number; transferredBytes: number; totalBytes: number }>

export type UpdaterEvents = {
  checkStarted: []
  updateAvailable: [version: string]
  upToDate: [version: string]
  downloadProgress: [progress: DownloadProgress]
  /** The version is downloaded, checked and unpacked, and only has to be installed. */
  updateStaged: [version: string]
  /** An `error` with a `DownloadCancelledError` follows. Both come before `cancel` returns. */
  downloadCancelled: [version: string]
  /** Emitted for each failed check and download, also when a promise rejects with the same error. */
  error: [error: Error, detail?: string]
  /** The answer to a request of the updater, whatever its status. */
  responseReceived: [response: Readonly<{ status: number; headers: Readonly<Record<string, string>> }>]
}

export type UpdateCheck = Readonly<{
  /** Missing when there is no newer version. */
  version?: string
  /** The download of this version, also when `download` starts it later. If none is running, `cancel` does nothing. */
  download?: Readonly<{ cancel(): void }>
}>

export type UpdateFile = Readonly<{ url: string; size: number; sha512: string }>

/** Describes the feed in which new versions are announced. */
export type FeedProvider = Readonly<{
  /** The address of the feed, with a slash at its end. */
  url: string
  /** May replace the addresses of the downloads. Those of the files are complete. */
  resolveFiles(files: readonly UpdateFile[]): readonly UpdateFile[]
}>

export type Updater = {
  /** Whether a check also downloads what it finds. */
  downloadsAutomatically: boolean
  /** Whether a plain quit installs what is staged. */
  installsOnQuit: boolean
  /** Whether a run from source asks the feed as well. */
  usesDevelopmentConfiguration: boolean
  /** Headers for every request; a cookie only goes to the feed's own origin. */
  requestHeaders: Readonly<Record<string, string>>

  setFeed(provider: FeedProvider): void
  on<Name extends keyof UpdaterEvents>(
    name: Name,
    listener: (...details: UpdaterEvents[Name]) => void,
  ): () => void
  /**
   * Reads the feed. A download goes on after that, and reports by events. For a build that cannot update itself the
   * result is that there is nothing new. An answer without an update (status 204) is an error like any other.
   */
  check(): Promise<UpdateCheck>
  /** Downloads the version that the last check has found. Resolves when it is staged. */
  download(): Promise<void>
  /**
   * Installs the staged version and begins the quit. Throws, with the application still running, when the installation
   * fails. The flags matter on macOS and Windows; here an installation is always silent.
   */
  quitAndInstall(options: Readonly<{ isSilent: boolean; startsAgain: boolean }>): void
}

export type UpdaterOptions = Readonly<{
  /** The name of this build's kind, such as "linux-x64". A release for another one is refused. */
  channel: string
  /** The version that is running. */
  version: string
  /** Compares two versions. False for a text that is none. */
  isVersionNewer: IsVersionNewer
  /** The data folder of the application and its launcher. */
  userDataFolder: string
  sendRequest: SendUpdateRequest
  /** An ordinary quit installs the staged version once the steps that were added later are done. */
  lifecycle: Pick<Lifecycle, 'beforeQuit' | 'quit'>
  log: Log
  findInstallation?: FindInstallation
}>

/** Returns undefined for a build that is not installed. */
export type FindInstallation = (isDevelopment: boolean) => Installation | undefined

export type Installation = Readonly<{
  folder: string
  /**
   * The public key in PEM form. Releases are signed with the private one. Empty for a build that never updates itself.
   */
  updateKey: string
}>

/** Sends a request, without any cookie but the one in the headers, and follows no redirect. */
export type SendUpdateRequest = (
  url: string,
  settings: Readonly<{
    headers: Readonly<Record<string, string>>
    signal: AbortSignal
    redirect: 'manual'
  }>,
) => Promise<Response>
