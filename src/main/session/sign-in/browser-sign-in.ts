// Opens a page of the backend in the system browser, and waits for the link that comes back from there.

import { redactUrlForLog } from '#main/foundation/http/redact-url.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { getLoginMethodAvailability } from '#main/foundation/login-endpoints.ts'
import { trackEvent } from '#main/foundation/tracking/facade.ts'
import type { LoginResult, SignInProvider } from '#shared/types/session.ts'
import { type AuthContext, type SignInAttempt, showStatus } from '../auth-context.ts'
import { checkCompany } from './company-check.ts'
import { outlineOfFailure } from './log-outlines.ts'
import { saveVerifier } from './login-attempt-record.ts'
import { createPkce } from './pkce.ts'
import { findProviderPage } from './provider-page.ts'
import { beginAttempt, forgetSecrets, isOver, waitForBrowser } from './sign-in-attempt.ts'
import type { SignInRefusal } from './sign-in-refusal.ts'

const COMPANY_ADDRESS = /^[^\s@]+@[^\s@]+\.[^\s@]+$/
const APPLICATION = 'vedovud_desktop'
const NO_BROWSER: SignInRefusal = {
  status: { key: 'auth.browserDidNotOpen' },
  report: { error: 'browser_did_not_open', stage: 'open_browser' },
}
const log = getLogger('main')

/** Company endpoints allow only company sign-in, and the default endpoint allows everything else. */
export const isProviderEnabled = ({ environment }: AuthContext, provider: SignInProvider): boolean => {
  const { sso, other } = getLoginMethodAvailability(environment.loginEndpointId)
  return provider === 'sso' ? sso : other
}

/** Signs in with one provider. The backend is asked for its page first. */
export const startLogin = async (
  context: AuthContext,
  provider: SignInProvider = 'azure',
): Promise<LoginResult> => {
  if (!isProviderEnabled(context, provider)) return refuseProvider(context, provider)
  const attempt = beginLogin(context, provider)
  showStatus(context, 'auth.connectingToViriroro')
  const page = await findProviderPage(context, attempt, provider)
  if (isOver(context, attempt)) return reportCancelledStart(provider)
  if (typeof page !== 'string') return refuse(context, attempt, provider, page)
  attempt.awaitedCode = { state: URL.parse(page)?.searchParams.get('state') || undefined }
  return openPage(context, attempt, provider, page)
}

/** Signs in on a page of the backend where the user chooses the provider. */
export const startLoginViaSelect = async (context: AuthContext): Promise<LoginResult> => {
  const provider = 'web_select'
  if (!isProviderEnabled(context, provider)) return refuseProvider(context, provider)
  const attempt = beginLogin(context, provider)
  const query = new URLSearchParams({ from: APPLICATION, code_challenge: keepVerifier(context, attempt) })
  return openPage(context, attempt, provider, `${context.environment.getLoginSelectURL()}?${query}`)
}

/** Signs in with the account that a company gives its people. */
export const startLoginWithSso = async (context: AuthContext, address: string): Promise<LoginResult> => {
  const provider = 'sso'
  if (!isProviderEnabled(context, provider)) return refuseProvider(context, provider)
  const email = address.trim()
  if (!COMPANY_ADDRESS.test(email)) {
    showStatus(context, 'auth.invalidEmail')
    return { success: false, error: 'invalid_email' }
  }
  const attempt = beginLogin(context, provider)
  showStatus(context, 'auth.connectingToViriroro')
  const company = await checkCompany(context, attempt, email)
  if (isOver(context, attempt)) return reportCancelledStart(provider)
  if ('status' in company) return refuse(context, attempt, provider, company)
  const query = new URLSearchParams({
    email,
    platform: APPLICATION,
    code_challenge: keepVerifier(context, attempt),
    redirect_url: '/',
    ...(company.organizationId && { org_id: company.organizationId }),
  })
  return openPage(context, attempt, provider, context.environment.getURL(`/login_sso?${query}`))
}

const beginLogin = (context: AuthContext, provider: SignInProvider): SignInAttempt => {
  const { loginEndpointId } = context.environment
  trackEvent('auth_login_started', { provider, login_endpoint: loginEndpointId })
  return beginAttempt(context, provider)
}

/**
 * Also stores the verifier on disk, because the application may have been restarted before the user is done in the
 * browser.
 */
const keepVerifier = ({ slots }: AuthContext, attempt: SignInAttempt): string => {
  const { verifier, challenge } = createPkce()
  attempt.verifier = verifier
  saveVerifier(slots.attempt, verifier)
  return challenge
}

const openPage = (
  context: AuthContext,
  attempt: SignInAttempt,
  provider: SignInProvider,
  page: string,
): Promise<LoginResult> => {
  showStatus(context, 'auth.openingBrowser')
  log.info('[Auth] Opening browser', { provider, address: redactUrlForLog(page) })
  context.shell.openAddress(page).catch((error: unknown) => {
    log.error('[Auth] The browser did not open', outlineOfFailure(error))
    if (isOver(context, attempt)) return
    context.slots.attempt.delete()
    refuse(context, attempt, provider, NO_BROWSER)
    attempt.settle?.(false)
  })
  trackEvent('auth_login_browser_opened', { provider })
  return waitForBrowser(context, attempt, provider)
}

const refuseProvider = (context: AuthContext, provider: SignInProvider): LoginResult => {
  const { loginEndpointId } = context.environment
  log.warn('[Auth] Login method disabled', { provider, endpointId: loginEndpointId })
  showStatus(context, 'auth.methodDisabled')
  return { success: false, error: 'login_method_disabled' }
}

const refuse = (
  { events }: AuthContext,
  attempt: SignInAttempt,
  provider: SignInProvider,
  { status, error, report }: SignInRefusal,
): LoginResult => {
  events.emit('LoginStatus', status)
  if (report) trackEvent('auth_login_failed', { provider, ...report })
  attempt.isEnded = true
  forgetSecrets(attempt)
  return { success: false, ...(error && { error }) }
}

/**
 * Called when the user has cancelled or started again while the backend was asked. The current status stays as it is.
 */
const reportCancelledStart = (provider: SignInProvider): LoginResult => {
  log.info('[Auth] Login cancelled before the browser opened', { provider })
  return { success: false, cancelled: true }
}
