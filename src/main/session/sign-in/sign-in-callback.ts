// Handles the link with which the browser returns a sign-in. Any page can open such a link. So a link that nobody here
// has asked for never replaces a session, and one that is not proven to belong to this sign-in counts only if the user
// agrees.

import { getLogger } from '#main/foundation/logger.ts'
import { trackEvent } from '#main/foundation/tracking/facade.ts'
import { LOGIN_SUCCESS } from '#shared/types/session.ts'
import {
  type AuthCallbackParams,
  type AuthContext,
  type AuthSlots,
  type Session,
  type SignInAttempt,
  showStatus,
} from '../auth-context.ts'
import { fetchUserInfo } from '../session-check.ts'
import { isCookieValue } from '../session-cookie.ts'
import { loadStoredSession, replaceStoredSession } from '../stored/stored-session.ts'
import { askAboutForeignSignIn } from './foreign-sign-in-question.ts'
import { loadVerifier } from './login-attempt-record.ts'
import { type Exchange, exchangeCode, exchangeToken } from './session-exchange.ts'
import { cancelAttempt, forgetSecrets, isOver, isUnderWay } from './sign-in-attempt.ts'

/** A link that is being exchanged for a session, and the state when it arrived. */
type Arrival = Readonly<{
  provider: string
  attempt: SignInAttempt
  slots: AuthSlots
  endpointId: string
  /** True when the sign-in was started by an earlier process. */
  isColdStart: boolean
}>

const log = getLogger('main')

/** Returns whether the link has signed somebody in. */
export const handleCallback = (context: AuthContext, callback: AuthCallbackParams): Promise<boolean> => {
  const { arrivals } = context.attempt
  // Browsers can open a link twice. Its code works only once, so the second link would report a failure.
  return arrivals.getOrInsertComputed(JSON.stringify(callback), key =>
    takeCallback(context, callback).finally(() => arrivals.delete(key)),
  )
}

const takeCallback = async (context: AuthContext, callback: AuthCallbackParams): Promise<boolean> => {
  const { attempt, slots, environment } = context
  const hasVerifier = (attempt.verifier ?? loadVerifier(slots.attempt)) !== undefined
  const isProven = isAnswerOfAttempt(attempt, callback, hasVerifier)
  if (!isAcceptable(context, callback, { hasVerifier, isProven })) return false
  const arrival: Arrival = {
    provider: toLoggableWord(callback.provider) ?? attempt.provider ?? 'azure',
    attempt,
    slots,
    endpointId: environment.loginEndpointId,
    isColdStart: attempt.startedAt === 0,
  }
  reportArrival(context, arrival, callback)

  const { sessionId, ...failure } = await openSession(context, arrival, callback)
  if (isOvertaken(context, arrival)) return false
  forgetSecrets(attempt)
  if (!sessionId) {
    const { statusKey = 'auth.loginFailedNoSession', reason = 'No session_id from callback' } = failure
    return fail(context, arrival, statusKey, { error: reason, stage: 'code_exchange' })
  }
  const { provider } = arrival
  trackEvent('auth_login_code_exchanged', { provider, elapsed_ms: elapsedMs(arrival) })

  showStatus(context, 'auth.verifyingAccount')
  const account = await fetchUserInfo(context, sessionId)
  if (isOvertaken(context, arrival)) return false
  if (!account) {
    const reason = { error: 'Failed to fetch user info', stage: 'user_info' }
    return fail(context, arrival, 'auth.loginFailedInvalidSession', reason)
  }
  trackEvent('auth_login_user_info_fetched', { provider })

  const session: Session = { sessionId, ...account, loginAt: Date.now() }
  if (!isProven && !(await confirmForeignSignIn(context, arrival, session))) return false
  signIn(context, arrival, session)
  return true
}

/**
 * Whether the link is proven to belong to this attempt. A session id proves nothing, a code only its `state`. The
 * backend checks a token against the verifier.
 */
const isAnswerOfAttempt = (
  attempt: SignInAttempt,
  { session_id: sessionId, code, state }: AuthCallbackParams,
  hasVerifier: boolean,
): boolean => {
  if (sessionId) return false
  if (!code) return hasVerifier
  const { awaitedCode } = attempt
  if (!awaitedCode || !isUnderWay(attempt)) return false
  return awaitedCode.state === undefined || awaitedCode.state === state
}

/** Checks the link before anything is sent or shown. */
const isAcceptable = (
  context: AuthContext,
  callback: AuthCallbackParams,
  { hasVerifier, isProven }: Readonly<{ hasVerifier: boolean; isProven: boolean }>,
): boolean => {
  const { attempt, environment, slots, session } = context
  const { api_host: host, token, code, session_id: sessionId } = callback
  const ignore = (reason: string): false => {
    log.warn(`[Auth] Ignoring auth callback — ${reason}`)
    return false
  }
  if (attempt.isEnded) return ignore('no active login (ended/cancelled)')
  // A link that starts the application can arrive before the stored session was read.
  if (!isUnderWay(attempt) && (session ?? loadStoredSession(slots.session)))
    return ignore('signed in, and no login under way')
  if (!isProven && context.isAskingAboutForeignSignIn) return ignore('another one waits for an answer')
  if (host && host.toLowerCase() !== environment.loginEndpointHost) {
    trackEvent('auth_login_failed', {
      provider: attempt.provider ?? 'unknown',
      error: 'api_host_mismatch',
      stage: 'callback',
      login_endpoint: environment.loginEndpointId,
    })
    return ignore('it belongs to another backend host')
  }
  if (!environment.loginEndpoint.isDefault && token && !code && !sessionId && !hasVerifier) {
    log.warn('[Auth] Dropping sso token callback reason:no_pending_sso_attempt')
    return false
  }
  return true
}

const reportArrival = (
  context: AuthContext,
  { provider, isColdStart }: Arrival,
  { code, session_id: sessionId, token }: AuthCallbackParams,
): void => {
  const present = { code: Boolean(code), sessionId: Boolean(sessionId), token: Boolean(token) }
  log.info('[Auth] Auth callback', { provider, ...present, coldStart: isColdStart })
  trackEvent('auth_login_callback_received', {
    provider,
    has_code: Boolean(code),
    cold_start: isColdStart,
  })
  showStatus(context, 'auth.processingLogin')
}

const openSession = async (
  context: AuthContext,
  { provider }: Arrival,
  callback: AuthCallbackParams,
): Promise<Exchange> => {
  const { session_id: sessionId, code, token } = callback
  if (sessionId) return isCookieValue(sessionId) ? { sessionId } : {}
  if (code) {
    showStatus(context, 'auth.exchangingCode')
    return exchangeCode(context, provider, callback)
  }
  if (!token) return {}
  showStatus(context, 'auth.exchangingSsoToken')
  return exchangeToken(context, token)
}

/**
 * Whether the link is too late. The files change with the login endpoint, and a session belongs to the endpoint that
 * opened it.
 */
const isOvertaken = (context: AuthContext, { attempt, slots }: Arrival): boolean => {
  if (!isOver(context, attempt) && context.slots === slots) return false
  log.info('[Auth] Login superseded mid-exchange — discarding callback')
  return true
}

const fail = (
  context: AuthContext,
  { provider, endpointId, attempt }: Arrival,
  statusKey: string,
  reason: Readonly<{ error: string; stage: string }>,
): false => {
  log.warn('[Auth] Login failed', { stage: reason.stage, reason: reason.error })
  showStatus(context, statusKey)
  trackEvent('auth_login_failed', { provider, ...reason, login_endpoint: endpointId })
  attempt.settle?.(false)
  return false
}

/** Asks the user. After a "no" nothing is asked until they start a sign-in here, so that a page cannot keep asking. */
const confirmForeignSignIn = async (
  context: AuthContext,
  arrival: Arrival,
  { email, userName }: Session,
): Promise<boolean> => {
  if (context.isAskingAboutForeignSignIn) return false
  const isWanted = await askAboutForeignSignIn(context, email || userName)
  if (isOvertaken(context, arrival)) return false
  if (!isWanted) cancelAttempt(context, arrival.provider)
  return isWanted
}

const signIn = (context: AuthContext, arrival: Arrival, session: Session): void => {
  const { provider, endpointId, attempt, slots, isColdStart } = arrival
  context.session = session
  replaceStoredSession(context, session)
  attempt.isEnded = true
  slots.attempt.delete()
  log.info('[Auth] Login success', { email: session.email })
  showStatus(context, LOGIN_SUCCESS)
  trackEvent('auth_login_success', {
    provider,
    elapsed_ms: elapsedMs(arrival),
    cold_start: isColdStart,
    login_endpoint: endpointId,
  })
  context.events.emit('Login', session)
  attempt.settle?.(true)
}

/** Returns 0 when another process has started the sign-in, because the duration is unknown. */
const elapsedMs = ({ attempt, isColdStart }: Arrival): number =>
  isColdStart ? 0 : Date.now() - attempt.startedAt

/** Links can contain anything, and the provider is logged. */
const toLoggableWord = (text: string | undefined): string | undefined =>
  text && /^[\w-]{1,32}$/.test(text) ? text : undefined
