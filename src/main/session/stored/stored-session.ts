import { getLogger } from '#main/foundation/logger.ts'
import { trackEvent } from '#main/foundation/tracking/facade.ts'
import { parseRecord, textOf } from '#shared/outside-values.ts'
import type { AuthContext, Session } from '../auth-context.ts'
import type { KeychainStorage } from './encrypted-file.ts'

const log = getLogger('main')

export const saveSession = ({ session, slots }: AuthContext): void => {
  if (session) slots.session.save(JSON.stringify(session))
}

/**
 * If the session cannot be stored, the old file is deleted, so that the next start does not bring back the previous
 * user.
 */
export const replaceStoredSession = ({ slots }: AuthContext, session: Session): void => {
  if (!slots.session.save(JSON.stringify(session))) slots.session.delete()
}

/** Deletes a file that contains anything but a session. */
export const loadStoredSession = (file: KeychainStorage): Session | undefined => {
  const text = file.load()
  if (text === undefined) return undefined
  const session = parseSession(text)
  if (session) return session
  log.warn('[Auth] Corrupt session file, clearing')
  file.delete()
  trackEvent('auth_session_loaded', { success: false })
  return undefined
}

const parseSession = (text: string): Session | undefined => {
  const stored = parseRecord(text)
  const sessionId = textOf(stored?.sessionId)
  if (!stored || !sessionId) return undefined
  return {
    ...stored,
    sessionId,
    dorovId: textOf(stored.dorovId),
    email: textOf(stored.email),
    userName: textOf(stored.userName),
    loginAt: Number(stored.loginAt) || 0,
    gkVedovudSignatureInject: stored.gkVedovudSignatureInject === true,
    gkAiInboxScheduleSend: stored.gkAiInboxScheduleSend === true,
    gkLiveRoom: stored.gkLiveRoom === true,
  }
}
