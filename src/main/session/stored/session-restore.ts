// Restores the session at the start of the application: the one that a developer names, or the stored one.

import { getLogger } from '#main/foundation/logger.ts'
import { trackEvent } from '#main/foundation/tracking/facade.ts'
import { LOGIN_SUCCESS } from '#shared/types/session.ts'
import { type AuthContext, type Session, showStatus } from '../auth-context.ts'
import { fetchUserInfo, validateSession } from '../session-check.ts'
import { isUnderWay } from '../sign-in/sign-in-attempt.ts'
import { loadStoredSession, saveSession } from './stored-session.ts'

const OVERRIDES = ['VEDOVUD_SESSION_ID_OVERRIDE', 'VEDOVUD_SESSION_ID', 'VIRIRORO_SESSION_ID']
const log = getLogger('main')

/** Returns whether somebody is signed in now. A stored session is used without asking the backend. */
export const restoreSession = async (context: AuthContext): Promise<boolean> => {
  const override = sessionOverride(context)
  if (override) return adoptOverride(context, override)
  const stored = loadStoredSession(context.slots.session)
  trackEvent('auth_session_loaded', { success: stored !== undefined })
  if (!stored) {
    log.info('[Auth] No saved session')
    return false
  }
  context.session = stored
  log.info('[Auth] Session loaded', { email: stored.email })
  welcomeBack(context, stored)
  return true
}

/**
 * Restores the session if the keychain has answered only after the start. The login screen may be shown to somebody who
 * is signed in.
 */
export const restoreLateSession = (context: AuthContext): void => {
  // Somebody may have signed in meanwhile, and that session could not be stored then.
  saveSession(context)
  if (context.session || isUnderWay(context.attempt)) return
  const stored = loadStoredSession(context.slots.session)
  if (!stored) return
  context.session = stored
  log.info('[Auth] Session loaded late')
  showStatus(context, LOGIN_SUCCESS)
  context.events.emit('Login', stored, { restoredFromDisk: true })
}

const sessionOverride = ({ launch: { variables, facts } }: AuthContext): string | undefined => {
  const override = OVERRIDES.map(name => variables[name]?.trim()).find(Boolean)
  if (!override || !facts.isPackaged || variables.VEDOVUD_ALLOW_SESSION_OVERRIDE === '1') return override
  log.warn('[Auth] Ignoring session override in packaged app')
  return undefined
}

const adoptOverride = async (context: AuthContext, sessionId: string): Promise<boolean> => {
  log.info('[Auth] Session override configured')
  showStatus(context, 'auth.verifyingAccount')
  const account = await fetchUserInfo(context, sessionId)
  if (account) {
    const session = { sessionId, ...account, loginAt: Date.now() }
    context.session = session
    saveSession(context)
    welcomeBack(context, session)
    trackEvent('auth_session_override_loaded', { success: true })
    return true
  }
  trackEvent('auth_session_override_loaded', { success: false })
  const stored = loadStoredSession(context.slots.session)
  if (stored?.sessionId !== sessionId) return false
  // The backend may just be unreachable.
  context.session = stored
  if (await validateSession(context)) {
    welcomeBack(context, stored)
    trackEvent('auth_session_override_loaded', { success: true, source: 'stored' })
    return true
  }
  context.session = undefined
  return false
}

const welcomeBack = (context: AuthContext, { userName, email }: Session): void =>
  showStatus(context, 'auth.welcomeBack', { name: userName || email })
