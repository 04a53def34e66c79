// Opens the session files of a login endpoint. Every endpoint has its own, because a session belongs to the host that
// opened it.

import { join } from 'node:path'
import { getLogger } from '#main/foundation/logger.ts'
import { sessionFileForEndpoint } from '#main/foundation/login-endpoints.ts'
import { trackEvent } from '#main/foundation/tracking/facade.ts'
import type { LoginEndpointSwitch } from '#shared/types/session.ts'
import type { AuthCollaborators, AuthContext, AuthSlots } from '../auth-context.ts'
import { cancelLogin } from '../sign-in/sign-in-attempt.ts'
import { KeychainStorage } from './encrypted-file.ts'
import { loadStoredSession } from './stored-session.ts'

const log = getLogger('main')

export const openSlots = ({ environment, keychain }: AuthCollaborators): AuthSlots => {
  const open = (baseName: string) => {
    const fileName = sessionFileForEndpoint(baseName, environment.loginEndpointId)
    log.info('[Auth] Session storage', { file: fileName, endpointId: environment.loginEndpointId })
    return new KeychainStorage(join(environment.userDataPath, fileName), keychain)
  }
  return { session: open('session'), attempt: open('login-attempt') }
}

/** Switches the endpoint while nobody is signed in. A session that is stored for the new endpoint is restored. */
export const switchEndpoint = (context: AuthContext, endpointId: string): LoginEndpointSwitch => {
  const { environment } = context
  if (endpointId === environment.loginEndpointId) return { success: true }
  if (context.session) {
    log.warn('[Auth] Endpoint switch refused reason:session_active', { endpointId })
    return { success: false, error: 'already_logged_in' }
  }
  cancelLogin(context)
  if (!environment.updateLoginEndpoint(endpointId)) return { success: false, error: 'unknown_endpoint' }
  context.slots = openSlots(context)
  log.info('[Auth] Login endpoint switched', { endpointId, host: environment.loginEndpointHost })

  const stored = loadStoredSession(context.slots.session)
  if (stored) {
    context.session = stored
    log.info('[Auth] Session loaded', { email: stored.email })
    trackEvent('auth_session_loaded', { success: true, login_endpoint: endpointId })
    context.events.emit('Login', stored, { restoredFromDisk: true })
  }
  return { success: true }
}
