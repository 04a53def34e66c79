import type { EnvProvider } from '#main/foundation/env-provider.ts'
import type { AuthService } from '#main/session/auth-service.ts'
import type { PlatformWindow } from '#platform/window-types.ts'
import { pushEvent } from '../push-event.ts'

type AuthEventSources = Readonly<{
  auth: AuthService
  environment: Pick<EnvProvider, 'onLoginEndpointChange' | 'loginEndpoint'>
  windows: () => readonly PlatformWindow[]
}>

/** Tells all windows about the progress of a sign-in, a sign-out, and a change of the login endpoint. */
export const pushAuthEvents = ({ auth, environment, windows }: AuthEventSources): void => {
  auth.on('LoginStatus', status => pushEvent(windows(), 'auth', 'onLoginStatus', status))
  auth.on('Logout', ({ reason }) => pushEvent(windows(), 'auth', 'onLoggedOut', { reason }))
  environment.onLoginEndpointChange(() =>
    pushEvent(windows(), 'auth', 'onLoginEndpointChanged', environment.loginEndpoint),
  )
}
