// Controls features that only internal users have, and that they can switch off.

import { getLogger } from '#main/foundation/logger.ts'

export type FeatureGateInputs = Readonly<{ readSetting: () => boolean; isDogfood: () => Promise<boolean> }>

const log = getLogger('main')

/**
 * Creates a gate that is closed until it is configured. It never fails: when something cannot be found out, the feature
 * is off.
 */
export const createFeatureGate = (tag: string, feature: string) => {
  let inputs: FeatureGateInputs | undefined
  return {
    configure(given: FeatureGateInputs): void {
      inputs = given
    },
    async isEnabled(): Promise<boolean> {
      if (!inputs?.readSetting()) return false
      try {
        const isDogfood = await inputs.isDogfood()
        log.info(`[${tag}] resolved`, { enabled: isDogfood, setting: true, dogfood: isDogfood })
        return isDogfood
      } catch (error) {
        log.warn(`[${tag}] dogfood check failed — treating ${feature} as off for now`, error)
        return false
      }
    },
  }
}
