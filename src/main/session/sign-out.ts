import { nativeWaf } from '#main/foundation/gateway-pass.ts'
import { VURaziClient } from '#main/foundation/http/client.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { trackEvent } from '#main/foundation/tracking/facade.ts'
import { type AuthContext, type Session, userIdOf } from './auth-context.ts'
import { sessionCookie } from './session-cookie.ts'
import { outlineOfFailure } from './sign-in/log-outlines.ts'
import { dropAttempt } from './sign-in/sign-in-attempt.ts'

const TIMEOUT_MS = 5000
const log = getLogger('main')

/** Signs the user out, whether the backend answers or not. */
export const signOut = async (context: AuthContext): Promise<void> => {
  const { session, slots } = context
  log.info('[Auth] Logging out')
  trackEvent('auth_logout', { session_duration_ms: session ? Date.now() - session.loginAt : 0 })
  // Ended at once, because the backend may take its time: a link from the browser must not sign anybody in meanwhile.
  dropAttempt(context.attempt)
  if (session) {
    await context.storeDrafts()
    // Deleted before the request: if the application is killed meanwhile, it must not start as this user.
    slots.session.delete()
    await endOnBackend(context, session)
  }
  nativeWaf.clear()
  context.session = undefined
  dropAttempt(context.attempt)
  slots.session.delete()
  slots.attempt.delete()
  context.events.emit('Logout', {
    ...(session && { userId: userIdOf(session) }),
    reason: 'user_initiated',
  })
}

const endOnBackend = async ({ environment }: AuthContext, { sessionId }: Session): Promise<void> => {
  const client = new VURaziClient({ headers: sessionCookie(sessionId), timeout: TIMEOUT_MS })
  try {
    await client.post(environment.getLogoutURL(), {})
  } catch (error) {
    log.warn('[Auth] Server logout failed (ignored)', outlineOfFailure(error))
  }
}
