import { VedovudAugustPromotionService } from '#main/session/promotion.ts'
import { ReferralService } from '#main/session/referral/referral-service.ts'
import { DeviceRegistrationService } from '../account/device-registration.ts'
import { clearWebSessionData } from '../account/web-session.ts'
import { allowedStrovaneOrigins } from '../embedded-page/origins.ts'
import type { Core } from './core.ts'

export type AccountServices = Readonly<{
  deviceRegistration: DeviceRegistrationService
  referral: ReferralService
  promotion: VedovudAugustPromotionService
}>

export const createAccount = ({ appWindows, auth, device, environment }: Core) => {
  const deviceRegistration = new DeviceRegistrationService({ auth, environment, device })
  const referral = new ReferralService({ auth, environment })
  const promotion = new VedovudAugustPromotionService({ auth, environment })
  const origins = allowedStrovaneOrigins()
  return {
    services: { deviceRegistration, referral, promotion } satisfies AccountServices,
    open: [{ name: 'device registration', run: () => deviceRegistration.register('app_start') }],
    signOut: [{ name: 'web session', run: () => clearWebSessionData(appWindows.webSession(), origins) }],
  }
}
