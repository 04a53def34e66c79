// What the update service knows, and what the rest of the application asks of it.

import type { DownloadPageEntry } from '#shared/bridge/update.ts'
import type { UpdateStatus } from '#shared/types/update-status.ts'

/** "user" stands for every click. */
export type InstallSource = 'user' | 'forced'
export type CheckSource = 'startup' | 'periodic' | 'retry' | 'manual'
export type CheckAnswer = Readonly<{ available: boolean; version?: string }>

/** For the menus, the tray and the handlers of the windows' calls. */
export type UpdateControls = Readonly<{
  getStatus(): UpdateStatus
  /** Each change of what `getStatus` answers. */
  onStatus(listener: (status: UpdateStatus) => void): () => void
  checkForUpdates(source?: CheckSource): Promise<CheckAnswer>
  downloadUpdate(): Promise<Readonly<{ success: boolean }>>
  /** Whether an installation has begun. The application ends for it. */
  installUpdate(source?: InstallSource): boolean
  isInstalling(): boolean
  openDownloadPage(entry?: DownloadPageEntry): Promise<true>
}>

/** Why the user has to install the application by hand. */
export type ReinstallReason = 'owner_mismatch' | 'download_failed'

type OwnFields = Omit<UpdateStatus, 'authRequired' | 'authDeclined' | 'reinstallRequired' | 'readOnlyVolume'>

/** The part of the shown status that is not worked out anew each time. */
export type OwnStatus = { -readonly [Field in keyof OwnFields]: OwnFields[Field] }

/** All of it lives in memory. */
export type UpdateState = {
  readonly status: OwnStatus
  stagedVersion?: string
  /** A newer version downloads while the staged one stays on offer. */
  isRestaging: boolean
  restageActivityAtMs: number
  /** Somebody asked for the installation during the restage, which it waits for. */
  installsAfterRestage: boolean
  installSource: InstallSource

  /** How many checks have begun. One that ends after a newer one began is ignored. */
  checkGeneration: number
  checkStartedAtMs: number
  download?: Readonly<{ cancel(): void }>
  downloadActivityAtMs: number
  /** The highest one that was reported of this download. */
  progressMilestone: 0 | 25 | 50 | 75 | 100

  /** How many of the delays between retries are used up. */
  retryAttempt: number
  /** A failure can arrive twice: as an event and as a rejected promise. */
  isDownloadFailureCounted: boolean
  downloadFailureStreak: number
  /** Downloads keep failing, and the user is sent to the download page. */
  isDownloadBlocked: boolean
  /** Its download failed with a status that a repetition would only bring again. Empty when its number is unknown. */
  repeatingFailureVersion?: string
  cacheBustToken?: string
  cacheBustCount: number
  /** Of the last failed answer: they tell a cached error from one of the server itself. */
  errorResponseHeaders: Readonly<Record<string, string>>

  /** The application's folder is not writable for its user. */
  needsAdministrator: boolean
  /** A refused prompt proves it too, and stays for the life of the process. */
  hasRefusedAdministrator: boolean
  hasForeignOwner: boolean
  declined?: Readonly<{ version: string | undefined; code: string }>
  isDogfood: boolean
  /** Events that are reported once in the life of the process. */
  readonly reported: Set<'auth_required' | ReinstallReason>
}
