// Exchanges what the browser has returned for a session. Codes and tokens can be used once, and are never logged.

import { VURaziClient } from '#main/foundation/http/client.ts'
import { safeUrlPath } from '#main/foundation/http/redact-url.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { textOf } from '#shared/outside-values.ts'
import type { AuthCallbackParams, AuthContext } from '../auth-context.ts'
import { extractJsonBody } from '../json-answer.ts'
import { newSessionIdOf, sessionCookie } from '../session-cookie.ts'
import { outlineOfAnswer, outlineOfFailure } from './log-outlines.ts'
import { loadVerifier } from './login-attempt-record.ts'

/** Without a session, contains the message for the user and the reason for the usage events. */
export type Exchange = Readonly<{ sessionId?: string; statusKey?: string | undefined; reason?: string }>

/** The messages for a 403, by the kind of its error. */
const REFUSALS: Readonly<Record<string, string>> = {
  user_suspended: 'auth.loginAccountSuspended',
  user_deleted: 'auth.loginAccountDeleted',
  org_deprovisioned: 'auth.loginOrgDeprovisioned',
  ip_blocked: 'auth.loginIpBlocked',
}

const log = getLogger('main')

/**
 * Exchanges a code at the provider's own address for Google and Apple, and at the common callback
 * address for others. Failures return an empty record, without a message key or a reason, unlike
 * those of exchangeToken.
 */
export const exchangeCode = async (
  { environment, attempt }: AuthContext,
  provider: string,
  { code = '', state, user }: AuthCallbackParams,
): Promise<Exchange> => {
  // Read before the request, from the attempt that is present now. It is undefined when the
  // application has restarted since the page was opened, and the code is then sent without a
  // session cookie.
  const { temporarySessionId } = attempt
  // Empty texts become undefined, so an empty state or user is treated like a missing one.
  const given = { state: state || undefined, user: user || undefined }
  const hasPageOfItsOwn = provider === 'google' || provider === 'apple'
  log.info(
    temporarySessionId
      ? '[Auth] Step3 sending the temporary session along'
      : '[Auth] Step3 no_temp_session, exchanging the code without one',
  )
  const client = new VURaziClient({
    redirect: 'manual',
    ...(temporarySessionId && { headers: sessionCookie(temporarySessionId) }),
  })
  try {
    if (hasPageOfItsOwn) await client.get(environment.getAppAuthURL(provider, code), given)
    else await client.get(environment.getAuthCallbackURL(), { code, ...given })
  } catch (error) {
    log.warn('[Auth] Code exchange failed', outlineOfFailure(error))
    return {}
  }
  const sessionId = sessionIdIn(client)
  if (sessionId) return { sessionId }
  log.warn('[Auth] Code exchange brought no session', outlineOfAnswer(client))
  return {}
}

export const exchangeToken = async (
  { environment, attempt, slots }: AuthContext,
  token: string,
): Promise<Exchange> => {
  // The verifier in memory comes first. The stored one serves a sign-in that began before a
  // restart; loadVerifier returns nothing when it is too old. The exchange goes ahead even without
  // a verifier.
  const verifier = attempt.verifier ?? loadVerifier(slots.attempt)
  const address = environment.getAuthCallbackURL()
  log.info('[Auth] Token exchange', { path: safeUrlPath(address), withVerifier: verifier !== undefined })
  // After a restart the attempt no longer knows its provider, so the login endpoint counts too:
  // endpoints other than the default one allow only company sign-in. Such a token is sent once,
  // others with up to two retries.
  const isCompanySignIn = attempt.provider === 'sso' || !environment.loginEndpoint.isDefault
  const client = new VURaziClient({ redirect: 'manual', maxRetries: isCompanySignIn ? 0 : 2 })
  try {
    await client.get(address, { token, code_verifier: verifier })
  } catch (error) {
    log.warn('[Auth] Token exchange failed', outlineOfFailure(error))
    return { reason: 'network_error' }
  }
  const sessionId = sessionIdIn(client)
  if (sessionId) return { sessionId }
  log.warn('[Auth] Token exchange brought no session', outlineOfAnswer(client))
  return refusalOf(client)
}

/**
 * The session that the answer sets takes precedence over a session_id in its body. An empty id
 * becomes undefined, so callers see it as no session.
 */
const sessionIdIn = (client: VURaziClient): string | undefined =>
  newSessionIdOf(client) ?? (textOf(extractJsonBody(client)?.session_id) || undefined)

/**
 * Explains an answer without a session. A 403 with ip_blocked gives auth.loginIpBlocked and the
 * reason ip_blocked; an unlisted kind gives forbidden_unclassified and no message key, so text
 * from the backend does not become a reason.
 */
const refusalOf = (client: VURaziClient): Exchange => {
  if (client.status === 401) return { statusKey: 'auth.loginTokenInvalid', reason: 'token_invalid' }
  if (client.status === 403) {
    const type = textOf(extractJsonBody(client)?.error_type)
    // Looks at own keys only. A plain index would also find inherited names such as "constructor".
    return Object.hasOwn(REFUSALS, type)
      ? { statusKey: REFUSALS[type], reason: type }
      : { reason: 'forbidden_unclassified' }
  }
  // A 503 becomes http_5xx. The rest, such as a 404 or a 200 without a session id, share one
  // reason.
  return { reason: client.status >= 500 ? 'http_5xx' : 'no_session_in_response' }
}
