// Two events that each installation reports once, also when the application is killed meanwhile: a flag is cleared only
// when the event lies on the disk.

import { flushDeferredJsonWritesSync } from '#main/foundation/deferred-json.ts'
import { envProvider } from '#main/foundation/env-provider.ts'
import { type TrackingService, trackingService } from '#main/foundation/tracking/service.ts'
import { getMainLocale } from '#main/foundation/translations.ts'
import type { UserConfigStore } from '#main/foundation/user-config/store.ts'

type InstallFlags = Pick<
  UserConfigStore,
  'isInstallPending' | 'clearInstallPending' | 'isFirstRunPending' | 'clearFirstRunPending'
>

export class InstallEvents {
  readonly #flags: InstallFlags
  readonly #tracking: Pick<TrackingService, 'track' | 'persistNow'>
  #isInstallSent = false
  #isFirstRunSent = false

  constructor(
    flags: InstallFlags,
    tracking: Pick<TrackingService, 'track' | 'persistNow'> = trackingService,
  ) {
    this.#flags = flags
    this.#tracking = tracking
  }

  /** At every start, whether anybody is signed in or not. */
  trackInstall(): void {
    if (this.#isInstallSent || !this.#flags.isInstallPending()) return
    this.#isInstallSent = true
    this.#tracking.track('app_installed', describeInstallation())
    this.#tracking.persistNow()
    flushDeferredJsonWritesSync()
    void this.#flags.clearInstallPending()
  }

  /** Once somebody is signed in. */
  trackFirstRun(): void {
    if (this.#isFirstRunSent || !this.#flags.isFirstRunPending()) return
    this.#isFirstRunSent = true
    this.#tracking.track('app_first_run', describeInstallation())
    this.#tracking.persistNow()
    void this.#flags.clearFirstRunPending()
  }
}

const describeInstallation = () => ({
  locale: getMainLocale(),
  update_channel: envProvider.channelName,
  environment: envProvider.environmentName,
})
