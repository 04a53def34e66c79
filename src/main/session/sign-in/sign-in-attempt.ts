// Manages one sign-in from its start to its end: success, failure, cancel, time-out, sign-out or the next start.

import { getLogger } from '#main/foundation/logger.ts'
import { trackEvent } from '#main/foundation/tracking/facade.ts'
import type { LoginResult, SignInProvider } from '#shared/types/session.ts'
import { type AuthContext, type SignInAttempt, showStatus } from '../auth-context.ts'
import { ATTEMPT_LIFE_MS } from './login-attempt-record.ts'

const WAIT_MS = 3 * 60_000
const log = getLogger('main')

const createAttempt = (startedAt: number, provider?: SignInProvider): SignInAttempt => ({
  startedAt,
  provider,
  temporarySessionId: undefined,
  verifier: undefined,
  awaitedCode: undefined,
  arrivals: new Map(),
  isEnded: false,
  isCancelled: false,
  opening: new AbortController(),
  settle: undefined,
})

/**
 * Stands for the time before the first sign-in of this process. A link from the browser can still belong to the
 * previous one.
 */
export const noAttemptYet = (): SignInAttempt => createAttempt(0)

export const beginAttempt = (context: AuthContext, provider: SignInProvider): SignInAttempt => {
  context.attempt.opening.abort()
  context.attempt.settle?.(false)
  context.attempt = createAttempt(Date.now(), provider)
  return context.attempt
}

/** Whether the attempt has ended. To be checked after every wait, before anything is written or shown. */
export const isOver = ({ attempt: present }: AuthContext, attempt: SignInAttempt): boolean =>
  present !== attempt || attempt.isEnded

/** Whether the attempt can still succeed. An attempt stays open after a failed exchange, so it also ends by its age. */
export const isUnderWay = ({ startedAt, isEnded }: SignInAttempt): boolean =>
  !isEnded && Date.now() - startedAt < ATTEMPT_LIFE_MS

export const forgetSecrets = (attempt: SignInAttempt): void => {
  attempt.provider = undefined
  attempt.temporarySessionId = undefined
  attempt.verifier = undefined
}

export const waitForBrowser = async (
  context: AuthContext,
  attempt: SignInAttempt,
  provider: SignInProvider,
): Promise<LoginResult> => {
  const { promise, resolve } = Promise.withResolvers<boolean>()
  const timer = setTimeout(() => {
    log.warn('[Auth] Login timeout', { timeoutMs: WAIT_MS })
    showStatus(context, 'auth.loginTimedOut')
    trackEvent('auth_login_timeout', { provider, timeout_ms: WAIT_MS })
    attempt.isEnded = true
    forgetSecrets(attempt)
    attempt.settle?.(false)
  }, WAIT_MS).unref()
  attempt.settle = success => {
    clearTimeout(timer)
    attempt.settle = undefined
    resolve(success)
  }
  showStatus(context, 'auth.waitingForAuth')
  const success = await promise
  return attempt.isCancelled ? { success: false, cancelled: true } : { success }
}

/** Ends the attempt without a message, because a sign-out shows its own. */
export const dropAttempt = (attempt: SignInAttempt): void => {
  attempt.isEnded = true
  attempt.isCancelled = true
  forgetSecrets(attempt)
  attempt.opening.abort()
  attempt.settle?.(false)
}

export const cancelAttempt = (context: AuthContext, provider: string): void => {
  log.info('[Auth] Login cancelled', { provider })
  showStatus(context, 'auth.loginCancelled')
  trackEvent('auth_login_cancelled', { provider })
  context.slots.attempt.delete()
  dropAttempt(context.attempt)
}

/** Returns whether there was a sign-in to cancel. */
export const cancelLogin = (context: AuthContext): boolean => {
  const { settle, provider } = context.attempt
  if (!settle && !provider) return false
  cancelAttempt(context, provider ?? 'unknown')
  return true
}
