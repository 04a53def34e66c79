import type { TokenProvider } from '#main/foundation/http/client-options.ts'

/**
 * Binds requests to the current session. Once that has ended there is no session id, so that no retry is sent for
 * another user.
 */
export const keepSession = (auth: TokenProvider): TokenProvider => {
  const sessionId = auth.getSessionId()
  return { getSessionId: () => (auth.getSessionId() === sessionId ? sessionId : null) }
}

/**
 * Returns a check that throws once the session has changed, so that work for one user does not go on in the name of the
 * next.
 */
export const holdSession = (auth: TokenProvider): (() => void) => {
  const sessionId = auth.getSessionId()
  return () => {
    if (auth.getSessionId() !== sessionId) throw new Error('session_ended')
  }
}
