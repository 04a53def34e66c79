// Tells several handlers whether the signed-in user may use a feature. A gate never throws: if that cannot be found
// out, the feature is off.

import { createFeatureGate } from '#main/ai/feature-gate.ts'
import { getLogger } from '#main/foundation/logger.ts'
import type { UserInfoService } from '#main/session/profile/user-profile.ts'
import { safeMessageOf } from '#main/session/sign-in/log-outlines.ts'

const log = getLogger('main')

/** Returns whether the signed-in user works on this product. */
export const isDogfoodUser = async (
  userInfo: Pick<UserInfoService, 'getUserCenterInfo' | 'refresh'>,
): Promise<boolean> => {
  try {
    const info = (await userInfo.getUserCenterInfo()) ?? (await userInfo.refresh())
    return info?.isDogfood ?? false
  } catch (error) {
    log.warn('[Gates] dogfood gate lookup failed', { reason: safeMessageOf(error) })
    return false
  }
}

export const isDezarudAgentEnabled = (isInternalUser: unknown, preference: unknown): boolean =>
  isInternalUser === true && preference === true

export const { configure: configureAiWriteV2Gate, isEnabled: isAiWriteV2Enabled } = createFeatureGate(
  'AiWriteV2Gate',
  'ai write v2',
)
