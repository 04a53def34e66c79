// Features that depend on who is signed in, as several handlers ask for them. A gate never throws: what cannot be found
// out is off.

import { getLogger } from '#main/foundation/logger.ts'
import type { UserInfoService } from '#main/session/profile/user-profile.ts'
import { safeMessageOf } from '#main/session/sign-in/log-outlines.ts'

type AiWriteV2Gate = Readonly<{ isSwitchedOn: () => boolean; isDogfood: () => Promise<boolean> }>

const log = getLogger('main')
let aiWriteV2Gate: AiWriteV2Gate | undefined

/** Whether the signed-in user works on this product. */
export const isDogfoodUser = async (
  userInfo: Pick<UserInfoService, 'getUserCenterInfo' | 'refresh'>,
): Promise<boolean> => {
  try {
    const info = (await userInfo.getUserCenterInfo()) ?? (await userInfo.refresh())
    return info?.isDogfood ?? false
  } catch (error) {
    log.warn(`[Gates] dogfood gate lookup failed reason:${safeMessageOf(error)}`)
    return false
  }
}

export const configureAiWriteV2Gate = (gate: AiWriteV2Gate): void => {
  aiWriteV2Gate = gate
}

export const isAiWriteV2Enabled = async (): Promise<boolean> => {
  if (!aiWriteV2Gate?.isSwitchedOn()) return false
  try {
    const isDogfood = await aiWriteV2Gate.isDogfood()
    log.info(`[AiWriteV2Gate] resolved enabled:${isDogfood} setting:true dogfood:${isDogfood}`)
    return isDogfood
  } catch (error) {
    log.warn('[AiWriteV2Gate] dogfood check failed — treating ai write v2 as off for now', error)
    return false
  }
}
