import type { AppLocation } from '#main/foundation/app-location.ts'
import type { Clock, SingleTimer } from '#main/foundation/clock.ts'
import type { EnvProvider } from '#main/foundation/env-provider.ts'
import type { TokenProvider } from '#main/foundation/http/client-options.ts'
import type { SendRequest } from '#main/foundation/http/transport.ts'
import type { Tracker } from '#main/foundation/tracking/facade.ts'
import type { UserConfigStore } from '#main/foundation/user-config/store.ts'
import type { Updater } from '#platform/updater/updater-types.ts'
import type { ForcedRestartScheduler } from './forced-restart.ts'
import type { InstallerSystem } from './installer-system.ts'
import type { CheckAnswer, CheckSource, UpdateState } from './update-types.ts'

export type UpdateNeeds = Readonly<{
  updater: Updater
  environment: Pick<EnvProvider, 'appVersion' | 'buildTime' | 'channelName' | 'getUpdateURL' | 'getURL'> &
    Readonly<{ bundleId: string }>
  isPackaged: boolean
  variables: Readonly<Record<string, string | undefined>>
  config: Pick<UserConfigStore, 'clientId' | 'getUpdateChannel'>
  auth: TokenProvider
  isDogfood(): Promise<boolean>
  location: Pick<AppLocation, 'canMove' | 'getAppLocationState' | 'latchReadOnlyFromUpdaterError'>
  openAddress(address: string): Promise<void>
  /**
   * Stores what is being typed. Returns false when that has failed and the user does not want to end the application.
   */
  mayEnd(): Promise<boolean>
  /** Returns how long the user has not touched the machine. */
  readIdleMs(): Promise<number | undefined>
  sendRequest: SendRequest
  track: Tracker['track']
  system: InstallerSystem
  clock: Clock
}>

/** What the functions of the update service share. */
export type UpdateContext = UpdateNeeds &
  Readonly<{
    state: UpdateState
    retryTimer: SingleTimer
    forcedRestart: Pick<ForcedRestartScheduler, 'arm' | 'disarm'>
    /** Sends the status to the windows. Called after each change of the state. */
    pushStatus(): void
    /** Starts a further check, for code that itself runs as the result of one. */
    checkAgain(source: CheckSource): Promise<CheckAnswer>
  }>
