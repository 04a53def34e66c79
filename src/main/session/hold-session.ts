import type { TokenProvider } from '#main/foundation/http/client-options.ts'

/**
 * What was begun for one user must not go on in the name of the next. Answers a check that throws once the session is
 * another.
 */
export const holdSession = (auth: TokenProvider): (() => void) => {
  const sessionId = auth.getSessionId()
  return () => {
    if (auth.getSessionId() !== sessionId) throw new Error('session_ended')
  }
}
