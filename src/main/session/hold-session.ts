import type { TokenProvider } from '#main/foundation/http/client-options.ts'

/**
 * The session of this moment, for requests that go out in its name or not at all. Once it has ended there is none, so that
 * no retry carries it either.
 */
export const keepSession = (auth: TokenProvider): TokenProvider => {
  const sessionId = auth.getSessionId()
  return { getSessionId: () => (auth.getSessionId() === sessionId ? sessionId : null) }
}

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
