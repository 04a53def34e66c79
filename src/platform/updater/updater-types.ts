// What the application sees of the part that finds, downloads and installs new versions of it.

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
  /** Downloaded, checked and unpacked: it only has to be installed. */
  updateStaged: [version: string]
  /** An `error` with a `DownloadCancelledError` follows. Both come before `cancel` returns. */
  downloadCancelled: [version: string]
  /** Each failed check and download, also when a promise rejects with it. */
  error: [error: Error, detail?: string]
  /** The answer to a request of the updater, whatever its status. */
  responseReceived: [response: Readonly<{ status: number; headers: Readonly<Record<string, string>> }>]
}

export type UpdateCheck = Readonly<{
  /** Absent when there is none that is newer. */
  version?: string
  /** Of this version, also when `download` starts it later. Without one under way, `cancel` does nothing. */
  download?: Readonly<{ cancel(): void }>
}>

export type UpdateFile = Readonly<{ url: string; size: number; sha512: string }>

/** Where new versions are found. */
export type FeedProvider = Readonly<{
  /** With a slash at its end. */
  url: string
  /** May lead the downloads elsewhere. The files' addresses are complete. */
  resolveFiles(files: readonly UpdateFile[]): readonly UpdateFile[]
}>

export type Updater = {
  /** Whether a check also downloads what it finds. */
  downloadsAutomatically: boolean
  /** Whether a plain quit installs what is staged. */
  installsOnQuit: boolean
  /** Whether a run from source asks the feed as well. */
  usesDevelopmentConfiguration: boolean
  /** Go with every request; a cookie only to the feed's own origin. */
  requestHeaders: Readonly<Record<string, string>>

  setFeed(provider: FeedProvider): void
  on<Name extends keyof UpdaterEvents>(
    name: Name,
    listener: (...details: UpdaterEvents[Name]) => void,
  ): () => void
  /**
   * Settles when the feed is read. A download goes on after that, and reports by events. Of a build that cannot update
   * itself it answers that there is nothing new. An answer without an update (status 204) is an error like any other.
   */
  check(): Promise<UpdateCheck>
  /** Of the version that the last check has found. Settles when it is staged. */
  download(): Promise<void>
  /**
   * Puts the staged version in place and begins the quit. Throws, with the application still running, when the first
   * fails. The flags count on macOS and Windows; here an installation is always silent.
   */
  quitAndInstall(options: Readonly<{ isSilent: boolean; startsAgain: boolean }>): void
}

export type UpdaterOptions = Readonly<{
  /** The name of this build's kind, such as "linux-x64". A release for another one is refused. */
  channel: string
  /** The one that runs. */
  version: string
  /** False for a text that is no version. */
  isVersionNewer: IsVersionNewer
  /** Of the application and its launcher. */
  userDataFolder: string
  sendRequest: SendUpdateRequest
  /** A plain quit installs what is staged once the steps that were named later are done. */
  lifecycle: Pick<Lifecycle, 'beforeQuit' | 'quit'>
  log: Log
  findInstallation?: FindInstallation
}>

/** Nothing for a build that is not installed. */
export type FindInstallation = (isDevelopment: boolean) => Installation | undefined

export type Installation = Readonly<{
  folder: string
  /** In PEM form. Releases are signed with its other half. Empty for a build that never updates itself. */
  updateKey: string
}>

/** Sends no cookie but the one in the headers, and follows no redirect. */
export type SendUpdateRequest = (
  url: string,
  settings: Readonly<{
    headers: Readonly<Record<string, string>>
    signal: AbortSignal
    redirect: 'manual'
  }>,
) => Promise<Response>
