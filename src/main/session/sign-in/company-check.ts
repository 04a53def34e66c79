// Asks the backend whether a company uses its own sign-in, and whether on this login endpoint.

import { VURaziClient } from '#main/foundation/http/client.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { textOf } from '#shared/outside-values.ts'
import type { AuthContext, SignInAttempt } from '../auth-context.ts'
import { extractJsonBody } from '../json-answer.ts'
import { outlineOfAnswer, outlineOfFailure, safeMessageOf } from './log-outlines.ts'
import type { SignInRefusal } from './sign-in-refusal.ts'

/**
 * The values come from outside, so they stay unknown. The flags are tested for truthiness alone,
 * and the id goes through textOf.
 */
type CompanyAnswer = Readonly<
  Partial<
    Record<
      | 'host_not_authorized'
      | 'requires_org_selection'
      | 'sso_required'
      | 'region_login_url'
      | 'organization_id',
      unknown
    >
  >
>

const TIMEOUT_MS = 15_000
const log = getLogger('main')

/**
 * Returns the organization id when the company may sign in here, otherwise a refusal that
 * startLoginWithSso recognises by its "status" key. The request ends early when another sign-in
 * begins or this one is dropped, because both abort "opening". That also lands in the catch below,
 * so the caller has to check isOver before it shows the refusal.
 */
export const checkCompany = async (
  { environment }: AuthContext,
  { opening }: SignInAttempt,
  email: string,
): Promise<Readonly<{ organizationId: string }> | SignInRefusal> => {
  // The result carries "error", while the usage event carries "reason", which can be more precise.
  // A 503 gives the error check_sso_failed, the reason check_sso_503 and the message parameter
  // "503".
  const refuse = (key: string, error: string, reason = error, params?: Record<string, string>) => ({
    status: { key, ...(params && { params }) },
    error,
    report: { error: reason, stage: 'check_sso', login_endpoint: environment.loginEndpointId },
  })
  const client = new VURaziClient({ headers: { Accept: 'application/json' }, timeout: TIMEOUT_MS })
  try {
    await client.get(environment.getURL('/api/saml/check-sso'), { email }, { signal: opening.signal })
  } catch (error) {
    log.warn('[Auth] Company check failed', outlineOfFailure(error))
    return refuse('auth.failedToConnect', 'check_sso_failed', safeMessageOf(error))
  }
  if (!client.ok) {
    log.warn('[Auth] Company check failed', outlineOfAnswer(client))
    const status = String(client.status)
    return refuse('auth.errorCode', 'check_sso_failed', `check_sso_${status}`, { status })
  }
  // An answer without a readable record counts as an empty one. It then lacks sso_required and
  // ends as sso_not_configured, so it never lets a sign-in through.
  const answer: CompanyAnswer = extractJsonBody(client) ?? {}
  const rejection = ssoRejection(answer)
  // The id may be empty. startLoginWithSso then leaves org_id out of the page's query.
  if (!rejection) return { organizationId: textOf(answer.organization_id) }
  log.warn('[Auth] Company sign-in refused', { reason: rejection.error })
  return refuse(rejection.statusKey, rejection.error)
}

/**
 * The order decides which message wins: an answer with both host_not_authorized and
 * requires_org_selection reports the host. An absent sso_required is a rejection too, so undefined
 * means that the company explicitly uses its own sign-in and names no other region.
 */
export const ssoRejection = (
  answer: CompanyAnswer,
): Readonly<{ statusKey: string; error: string }> | undefined => {
  if (answer.host_not_authorized)
    return { statusKey: 'auth.ssoHostNotAuthorized', error: 'sso_host_not_authorized' }
  if (answer.requires_org_selection)
    return { statusKey: 'auth.ssoOrgSelectionRequired', error: 'sso_org_selection_required' }
  // A company of another region signs in there.
  if (!answer.sso_required || answer.region_login_url)
    return { statusKey: 'auth.ssoNotConfigured', error: 'sso_not_configured' }
  return undefined
}
