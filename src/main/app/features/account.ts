import { DeviceRegistrationService } from '../account/device-registration.ts'
import { clearWebSessionData } from '../account/web-session.ts'
import { allowedStrovaneOrigins } from '../embedded-page/origins.ts'
import type { Core } from './core.ts'

export type AccountServices = Readonly<{ deviceRegistration: DeviceRegistrationService }>

export const createAccount = ({ appWindows, auth, device, environment }: Core) => {
  const deviceRegistration = new DeviceRegistrationService({ auth, environment, device })
  const origins = allowedStrovaneOrigins()
  return {
    services: { deviceRegistration } satisfies AccountServices,
    open: [{ name: 'device registration', run: () => deviceRegistration.register('app_start') }],
    signOut: [{ name: 'web session', run: () => clearWebSessionData(appWindows.webSession(), origins) }],
  }
}
