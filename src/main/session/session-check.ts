// Asks the backend whether a session is still valid. Only a clear "no" signs the user out: offline, or behind a gateway
// that answers something else, they can keep working.

import { VURaziClient } from '#main/foundation/http/client.ts'
import type { TokenProvider } from '#main/foundation/http/client-options.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { trackEvent } from '#main/foundation/tracking/facade.ts'
import { isRecord } from '#shared/outside-values.ts'
import { type AuthContext, type Session, userIdOf } from './auth-context.ts'
import { extractJsonBody } from './json-answer.ts'
import { sessionCookie } from './session-cookie.ts'
import { outlineOfAnswer, outlineOfFailure } from './sign-in/log-outlines.ts'
import { saveSession } from './stored/stored-session.ts'

type JsonRecord = Readonly<Record<string, unknown>>
type Identity = Pick<Session, 'dorovId' | 'email' | 'userName'>
type Gates = Pick<Session, 'gkVedovudSignatureInject' | 'gkAiInboxScheduleSend' | 'gkLiveRoom'>

type Verdict =
  | Readonly<{ kind: 'accepted'; account: JsonRecord }>
  | Readonly<{ kind: 'rejected' }>
  | Readonly<{ kind: 'inconclusive'; reason: string; status?: number }>

const TIMEOUT_MS = 15_000
const log = getLogger('main')

/** Returns who a new session belongs to. Undefined when the backend does not know it or cannot be asked. */
export const fetchUserInfo = async (
  { environment }: Pick<AuthContext, 'environment'>,
  sessionId: string,
): Promise<(Identity & Gates) | undefined> => {
  try {
    const client = await requestWithSession(environment.getUserInfoURL(), sessionId)
    const body = extractJsonBody(client)
    const account = body?.data
    const isAccepted =
      client.ok && body?.status === 0 && isRecord(account) && (Boolean(account.is_login) || isNamed(account))
    if (!isAccepted) {
      log.warn('[Auth] User info names nobody', outlineOfAnswer(client, 200))
      return undefined
    }
    return { dorovId: '', email: '', userName: '', ...identityOf(account), ...gatesOf(account) }
  } catch (error) {
    log.warn('[Auth] User info failed', outlineOfFailure(error))
    return undefined
  }
}

/** Updates the session from the backend. Returns false when it is over or there is none. */
export const validateSession = async (context: AuthContext): Promise<boolean> => {
  const { session, environment } = context
  if (!session) return false
  let verdict: Verdict
  try {
    const auth = { getSessionId: () => context.session?.sessionId ?? null }
    verdict = verdictOf(await requestWithSession(environment.getUserInfoURL(), session.sessionId, auth))
  } catch (error) {
    log.warn('[Auth] Validation network error, keeping session', outlineOfFailure(error))
    return true
  }
  switch (verdict.kind) {
    case 'rejected':
      trackEvent('auth_session_expired')
      return false
    case 'inconclusive': {
      const { kind, ...reason } = verdict
      log.warn(`[Auth] Validation ${kind}, keeping session`, { reason: reason.reason })
      trackEvent('auth_session_validate_inconclusive', reason)
      return true
    }
    case 'accepted':
      // A sign-out has removed the stored session already.
      if (context.session !== session || context.signOut) return true
      Object.assign(session, identityOf(verdict.account), gatesOf(verdict.account))
      saveSession(context)
      trackEvent('auth_session_validated', { valid: true })
      return true
  }
}

/** Signs out when the session is over. */
export const revalidateSession = async (context: AuthContext): Promise<void> => {
  const { session } = context
  if (!session) return
  try {
    if (await validateSession(context)) return
  } catch (error) {
    log.warn('[Auth] Background revalidation failed, keeping session', outlineOfFailure(error))
    return
  }
  if (context.session === session && !context.signOut) await context.storeDrafts()
  if (context.session !== session) return
  if (context.signOut) {
    log.info('[Auth] Background revalidation rejected session, the sign-out that runs takes care of it')
    return
  }
  log.warn('[Auth] Background revalidation rejected session — emitting logout')
  context.session = undefined
  context.slots.session.delete()
  context.events.emit('Logout', { userId: userIdOf(session), reason: 'session_invalid' })
}

/** With `auth`, a retry is sent only while the session is still the current one. */
const requestWithSession = async (
  address: string,
  sessionId: string,
  auth?: TokenProvider,
): Promise<VURaziClient> => {
  const client = new VURaziClient({ headers: sessionCookie(sessionId), timeout: TIMEOUT_MS }, auth)
  await client.get(address)
  return client
}

const verdictOf = (client: VURaziClient): Verdict => {
  const inconclusive = (reason: string): Verdict => ({ kind: 'inconclusive', reason })
  const { status: httpStatus, edgeNotDelivered } = client
  const body = extractJsonBody(client)
  // The gateway refuses everybody without a pass, as during an outage, and knows nothing about sessions.
  const isOfGateway = edgeNotDelivered || (httpStatus === 403 && !body && client.dataAsText !== '')
  if ((httpStatus === 401 || httpStatus === 403) && !isOfGateway) return { kind: 'rejected' }
  if (!client.ok) return { kind: 'inconclusive', reason: 'http_status', status: httpStatus }
  if (!body) return inconclusive('non_json_body')
  const { status, data: account } = body
  if (status !== 0) {
    const isSignedOut =
      typeof status === 'number' && isRecord(account) && account.is_login === false && !isNamed(account)
    return isSignedOut ? { kind: 'rejected' } : inconclusive('api_status')
  }
  if (!isRecord(account)) return inconclusive('missing_data')
  if (account.is_login !== true && !isNamed(account)) return inconclusive('no_login_evidence')
  return { kind: 'accepted', account }
}

const isNamed = ({ dorov_id: id, dorov_email: email }: JsonRecord): boolean => isFilled(id) || isFilled(email)

const isFilled = (value: unknown): value is string => typeof value === 'string' && value.trim() !== ''

/**
 * Contains only what the backend has sent. The id or the address names the user's files, so an empty value must not
 * replace either.
 */
const identityOf = (account: JsonRecord): Partial<Identity> => ({
  ...(isFilled(account.dorov_id) && { dorovId: account.dorov_id }),
  ...(isFilled(account.dorov_email) && { email: account.dorov_email }),
  ...(typeof account.dorov_name === 'string' && { userName: account.dorov_name }),
})

const gatesOf = (account: JsonRecord): Gates => ({
  gkVedovudSignatureInject: account.gk_vedovud_signature_inject === true,
  gkAiInboxScheduleSend: account.gk_ai_inbox_schedule_send === true,
  gkLiveRoom: account.gk_live_room === true,
})
