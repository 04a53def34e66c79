/*
 * Hands each gate the functions with which it decides whether a feature is on. The settings and
 * the user's profile are passed as functions and not as values, so setting up a gate does not need
 * a signed-in user.
 */
import { configureZaraSemanticSearchGate } from '#main/ai/search/search-gate.ts'
import { configureOneClickTidyGate } from '#main/ai/tidy/tidy-gate.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { configureSnoozeGate } from '#shared/mail/snooze.ts'
import { configureAiWriteV2Gate } from '../bridge/gates.ts'
import type { Core } from './core.ts'

/** Sets up the features that only some users have. */
export const createGates = ({ config, userInfo }: Core) => {
  // Without profile information the answer is `false`, so an unknown user does not count as
  // dogfood.
  const isDogfood = async () => (await userInfo.getUserCenterInfo())?.isDogfood ?? false
  // Runs at start and again at sign-out, which configures the gate anew before the next user.
  const resetSnoozeGate = {
    name: 'snooze gate',
    run: () => configureSnoozeGate(() => userInfo.isSnoozeEligible(), getLogger('main')),
  }
  return {
    start: [
      resetSnoozeGate,
      {
        name: 'writing gate',
        run: () => configureAiWriteV2Gate({ readSetting: config.getAiWriteV2Enabled, isDogfood }),
      },
      {
        name: 'semantic search gate',
        run: () =>
          configureZaraSemanticSearchGate({ readSetting: config.getShowZaraSemanticSearch, isDogfood }),
      },
      {
        name: 'tidy gate',
        run: () => configureOneClickTidyGate({ readSetting: config.getShowOneClickTidy, isDogfood }),
      },
    ],
    signOut: [resetSnoozeGate],
  }
}
