// The state of the update service, and the operations that it offers the rest of the application.

import type { DownloadPageEntry } from '#shared/bridge/update.ts'
import type { UpdateStatus } from '#shared/types/update-status.ts'

/** "user" stands for every click. */
export type InstallSource = 'user' | 'forced'
export type CheckSource = 'startup' | 'periodic' | 'retry' | 'manual'
export type CheckAnswer = Readonly<{ available: boolean; version?: string }>

/** The operations for the menus, the tray and the bridge. */
export type UpdateControls = Readonly<{
  getStatus(): UpdateStatus
  /** Called with each change of what `getStatus` returns. */
  onStatus(listener: (status: UpdateStatus) => void): () => void
  checkForUpdates(source?: CheckSource): Promise<CheckAnswer>
  downloadUpdate(): Promise<Readonly<{ success: boolean }>>
  /** Returns whether an installation has begun. The application ends for it. */
  installUpdate(source?: InstallSource): boolean
  isInstalling(): boolean
  openDownloadPage(entry?: DownloadPageEntry): Promise<true>
}>

/** Why the user has to install the application by hand. */
export type ReinstallReason = 'owner_mismatch' | 'download_failed'

type OwnFields = Omit<UpdateStatus, 'authRequired' | 'authDeclined' | 'reinstallRequired' | 'readOnlyVolume'>

/** The part of the status that is stored. The rest is computed each time. */
export type OwnStatus = { -readonly [Field in keyof OwnFields]: OwnFields[Field] }

/** Lives in memory only. */
export type UpdateState = {
  readonly status: OwnStatus
  stagedVersion?: string
  /** True while a newer version downloads and the staged one stays on offer. */
  isRestaging: boolean
  restageActivityAtMs: number
  /** True when the user has asked for the installation during a restage. It begins at the end of that. */
  installsAfterRestage: boolean
  installSource: InstallSource

  /** The number of checks that have begun. The result of a check is ignored after a newer one has begun. */
  checkGeneration: number
  checkStartedAtMs: number
  download?: Readonly<{ cancel(): void }>
  downloadActivityAtMs: number
  /** The highest milestone that was reported for this download. */
  progressMilestone: 0 | 25 | 50 | 75 | 100

  /** The number of retries since the last success. */
  retryAttempt: number
  /** Prevents counting a failure twice: it can arrive as an event and as a rejected promise. */
  isDownloadFailureCounted: boolean
  downloadFailureStreak: number
  /** True when downloads keep failing, and the user is sent to the download page. */
  isDownloadBlocked: boolean
  /**
   * The version whose download fails with a status that a retry would only bring again. Empty when the version is
   * unknown.
   */
  repeatingFailureVersion?: string
  cacheBustToken?: string
  cacheBustCount: number
  /** The headers of the last failed response, which tell a cached error from one of the server itself. */
  errorResponseHeaders: Readonly<Record<string, string>>

  /** True when the user cannot write to the application's folder. */
  needsAdministrator: boolean
  /** True for the life of the process once the user has refused the prompt for an administrator. */
  hasRefusedAdministrator: boolean
  hasForeignOwner: boolean
  declined?: Readonly<{ version: string | undefined; code: string }>
  isDogfood: boolean
  /** The events that were reported already, of those that are reported once per process. */
  readonly reported: Set<'auth_required' | ReinstallReason>
}
