import type { AuthService } from '#main/session/auth-service.ts'

/**
 * Mail that was read for one user must neither be judged nor shown under the session of the next. Answers a check that
 * throws once the session is another.
 */
export const holdSession = (auth: Pick<AuthService, 'getSessionId'>): (() => void) => {
  const sessionId = auth.getSessionId()
  return () => {
    if (auth.getSessionId() !== sessionId) throw new Error('session_ended')
  }
}
