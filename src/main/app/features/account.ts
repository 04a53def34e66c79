/*
 * Builds the account services from the core and ties a tracker of the pages' browser data to the
 * steps of a session. The tracker clears leftovers once `sessionRestored` has resolved, is told of
 * the user on open, and clears again at sign-out. Device registration is also requested on open,
 * after the tracker's step in the list.
 */
import { VedovudAugustPromotionService } from '#main/session/promotion.ts'
import { ReferralService } from '#main/session/referral/referral-service.ts'
import { DeviceRegistrationService } from '../account/device-registration.ts'
import { trackWebSessionUse } from '../account/web-session.ts'
import { allowedStrovaneOrigins } from '../embedded-page/origins.ts'
import type { Core } from './core.ts'
import type { SessionServices } from './session.ts'

export type AccountServices = Readonly<{
  deviceRegistration: DeviceRegistrationService
  referral: ReferralService
  promotion: VedovudAugustPromotionService
}>

/**
 * Creates the services for the signed-in user: the registration of this device, referrals and the promotion. Also clears
 * what the backend's pages have left in the browser.
 */
export const createAccount = (
  { appWindows, auth, device, environment, launch }: Core,
  { sessionRestored }: SessionServices,
) => {
  const deviceRegistration = new DeviceRegistrationService({ auth, environment, device })
  const referral = new ReferralService({ auth, environment })
  const promotion = new VedovudAugustPromotionService({ auth, environment })
  const webSession = trackWebSessionUse({
    userDataFolder: launch.facts.userDataFolder,
    webSession: () => appWindows.webSession(),
    origins: allowedStrovaneOrigins(),
    // Asked at call time, because the session can change after the tracker is built. Until the
    // restore is finished this can be false for a user who is about to be signed in, which is why
    // `clearLeftovers` waits for `sessionRestored`.
    isSignedIn: () => auth.getSession() !== null,
  })
  return {
    services: { deviceRegistration, referral, promotion } satisfies AccountServices,
    start: [{ name: 'web session', run: () => sessionRestored().then(webSession.clearLeftovers) }],
    open: [
      { name: 'web session', run: webSession.noteUser },
      { name: 'device registration', run: () => deviceRegistration.register('app_start') },
    ],
    signOut: [{ name: 'web session', run: webSession.clear }],
  }
}
