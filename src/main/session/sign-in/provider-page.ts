// Asks the backend where the user signs in with a provider, and opens a temporary session for that.

import { VURaziClient } from '#main/foundation/http/client.ts'
import { VURaziError } from '#main/foundation/http/errors.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { textOf } from '#shared/outside-values.ts'
import type { SignInProvider } from '#shared/types/session.ts'
import type { AuthContext, SignInAttempt } from '../auth-context.ts'
import { extractJsonBody } from '../json-answer.ts'
import { newSessionIdOf } from '../session-cookie.ts'
import { outlineOfAnswer, outlineOfFailure, safeMessageOf } from './log-outlines.ts'
import type { SignInRefusal } from './sign-in-refusal.ts'

const log = getLogger('main')

/**
 * Returns the address to open, or a refusal as an object, which startLogin tells apart by typeof.
 * An aborted request also ends as a refusal, so startLogin checks isOver first.
 */
export const findProviderPage = async (
  { environment }: AuthContext,
  attempt: SignInAttempt,
  provider: SignInProvider,
): Promise<string | SignInRefusal> => {
  // If the redirect were followed, the session that its answer sets would be lost.
  const client = new VURaziClient({ headers: { Accept: 'application/json' }, redirect: 'manual' })
  try {
    await client.get(environment.getLoginURL(provider), undefined, { signal: attempt.opening.signal })
  } catch (error) {
    return connectionRefusal(error)
  }
  // Kept on the attempt because exchangeCode has to send it along later. It goes to the attempt
  // passed in, so a sign-in that has begun meanwhile does not receive it.
  attempt.temporarySessionId = newSessionIdOf(client)
  if (!attempt.temporarySessionId) log.warn('[Auth] The first answer set no session, going on without one')

  const body = extractJsonBody(client)
  // A successful status without a record is reported as an invalid response, any other with its
  // number, for example "502".
  if (!body) {
    log.warn('[Auth] The first answer is no record', outlineOfAnswer(client))
    const status = { key: 'auth.errorCode', params: { status: String(client.status) } }
    return { status: client.ok ? { key: 'auth.invalidResponse' } : status }
  }
  // A missing status counts as success. The comparison is strict, so the text "0" is a refusal.
  // Without a message, a status of 7 is shown as "status 7".
  if ((body.status ?? 0) !== 0) {
    log.warn('[Auth] The backend refused the sign-in', outlineOfAnswer(client))
    return {
      status: { key: 'auth.loginFailed', params: { msg: textOf(body.message) || `status ${body.status}` } },
    }
  }
  const page = textOf(body.redirect_url) || textOf(body.redirectUrl)
  if (!page) return { status: { key: 'auth.failedNoRedirect' } }
  // A path such as "/login" is completed with the backend's address, and anything else is opened
  // as it stands.
  return page.startsWith('/') ? environment.getURL(page) : page
}

/**
 * A VURaziError gets a fixed message, any other error shows its redacted text. This is the one
 * refusal here with a report, so the others send no auth_login_failed event.
 */
const connectionRefusal = (error: unknown): SignInRefusal => {
  log.warn('[Auth] The sign-in could not begin', outlineOfFailure(error))
  const msg = safeMessageOf(error)
  return {
    status:
      error instanceof VURaziError
        ? { key: 'auth.failedToConnect' }
        : { key: 'auth.loginError', params: { msg } },
    report: { error: msg, stage: 'startLogin' },
  }
}
