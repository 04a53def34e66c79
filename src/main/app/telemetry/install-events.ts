// Sends two events once per installation, even if the application is killed meanwhile: a flag is cleared only when its
// event is stored on the disk.

import { flushDeferredJsonWritesSync } from '#main/foundation/deferred-json.ts'
import { envProvider } from '#main/foundation/env-provider.ts'
import { type TrackingService, trackingService } from '#main/foundation/tracking/service.ts'
import { getMainLocale } from '#main/foundation/translations.ts'
import type { UserConfigStore } from '#main/foundation/user-config/store.ts'
import type { UpdateService } from '#main/updates/update-service.ts'

type InstallFlags = Pick<
  UserConfigStore,
  'isInstallPending' | 'clearInstallPending' | 'isFirstRunPending' | 'clearFirstRunPending'
>

type UpdateChannel = Pick<UpdateService, 'getEffectiveChannel' | 'resolveEffectiveChannel'>

export class InstallEvents {
  readonly #flags: InstallFlags
  readonly #updates: UpdateChannel
  readonly #tracking: Pick<TrackingService, 'track' | 'persistNow'>
  #isInstallSent = false
  #isFirstRunSent = false

  constructor(
    flags: InstallFlags,
    updates: UpdateChannel,
    tracking: Pick<TrackingService, 'track' | 'persistNow'> = trackingService,
  ) {
    this.#flags = flags
    this.#updates = updates
    this.#tracking = tracking
  }

  /** Called at every start, whether anybody is signed in or not. */
  trackInstall(): void {
    if (this.#isInstallSent || !this.#flags.isInstallPending()) return
    this.#isInstallSent = true
    this.#tracking.track('app_installed', describeInstallation(this.#updates.getEffectiveChannel()))
    this.#tracking.persistNow()
    flushDeferredJsonWritesSync()
    void this.#flags.clearInstallPending()
  }

  /** Called when somebody has signed in. */
  async trackFirstRun(): Promise<void> {
    if (this.#isFirstRunSent || !this.#flags.isFirstRunPending()) return
    this.#isFirstRunSent = true
    const channel = await this.#updates.resolveEffectiveChannel()
    this.#tracking.track('app_first_run', describeInstallation(channel))
    this.#tracking.persistNow()
    void this.#flags.clearFirstRunPending()
  }
}

const describeInstallation = (channel: string) => ({
  locale: getMainLocale(),
  update_channel: channel,
  environment: envProvider.environmentName,
})
