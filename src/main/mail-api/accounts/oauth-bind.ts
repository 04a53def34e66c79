// Adds a Gmail or Outlook account through the browser. The start sends a challenge, the consent returns a
// claim, and only redeeming it, together with the verifier, adds the account. Nothing in these requests may
// reach a log line.

import { getLogger } from '#main/foundation/logger.ts'
import {
  type BindStatus,
  OauthBindRefusedError,
  OauthBindUnsupportedError,
} from '#main/session/bind/bind-errors.ts'
import { normalizeAllowedDomains } from '#main/session/sign-in/allowed-domains.ts'
import { isRecord } from '#shared/outside-values.ts'
import {
  filledText,
  finiteNumber,
  omitUndefined,
  recordOf,
  stringsIn,
  type WireRecord,
  wireNumber,
  wireText,
  wordOf,
} from '#shared/read-fields.ts'
import type { MailApi } from '../mail-api.ts'
import { MailApiError, secondsAsMs } from '../mail-api-error.ts'
import { _unwrap, type FinishedRequest } from '../transport/envelope.ts'

export type BindRequest = Readonly<{
  /** The server's name of the provider. */
  provider: string
  scopes: string
  codeChallenge: string
  platform: string
  clientSource: string
  forceAccountSelection?: boolean | undefined
  loginHint?: string | undefined
  /** For a reconnect: no other account may be added. */
  targetEmail?: string | undefined
  /** Returned in the link. */
  clientRef?: string | undefined
}>

type BindStart = Readonly<{
  bindToken: string
  authorizeUrl: string
  /** Seconds until the claim expires. */
  expiresIn: number
  targetEmailEnforced?: true | undefined
  /** Absent when the server cannot be polled. */
  flowRef?: string | undefined
}>

type Redeem = Readonly<{ bindCode: string; codeVerifier: string; via?: 'poll' | undefined }>

type BindResult = Readonly<{
  provider: string
  /** The kind of account, such as "gmail". */
  platform: string
  accounts: readonly string[]
  /** Both are set when the requested address is an alias of an existing account. */
  mergedInto?: string
  requestedEmail?: string
  warning?: string
}>

const BIND_PATH = '/api/oauth/bind'
const INSTALLED_TOOLS_PATH = '/api/personalization/get_installed_custom_tools'
const DEFAULT_CLAIM_LIFE_SECONDS = 300
const SUCCESS_STATUSES: readonly unknown[] = [undefined, 0, 'ok', 'success']

const log = getLogger('main')

export const oauthBind = ({ transport }: MailApi) => {
  // Replaced whenever it is cleared, so that an answer which is still on its way changes only the old
  // object.
  let user: { encryptedId?: string } = {}

  return {
    /**
     * Returns a token that tells the backend which user requests a consent page, whoever is signed in in the
     * browser.
     */
    async getEncryptedDorovId(): Promise<string> {
      const asking = user
      if (asking.encryptedId) return asking.encryptedId
      const action = 'getEncryptedDorovId'
      const client = await transport.get(action, INSTALLED_TOOLS_PATH, undefined, { maxRetries: 2 })
      const encryptedId = filledText(_unwrap(client.data, action).encrypted_dorov_id)
      if (!encryptedId) throw new MailApiError({ message: `${action}: token missing in response` })
      asking.encryptedId = encryptedId
      return encryptedId
    },

    clearEncryptedDorovId(): void {
      user = {}
    },

    async startOauthBind(request: BindRequest): Promise<BindStart> {
      const action = 'startOauthBind'
      const client = await transport.post(action, `${BIND_PATH}/start`, startBody(request), { maxRetries: 1 })
      const answer = _unwrapOauthBind(client, action)
      const [bindToken, authorizeUrl] = [answer.bind_token, answer.authorize_url].map(filledText)
      if (!bindToken || !authorizeUrl)
        throw new MailApiError({ message: `${action}: credential missing in response` })
      return omitUndefined({
        bindToken,
        authorizeUrl,
        expiresIn: finiteNumber(answer.expires_in) ?? DEFAULT_CLAIM_LIFE_SECONDS,
        targetEmailEnforced: answer.target_email_enforced === true || undefined,
        flowRef: filledText(answer.flow_ref),
      })
    },

    async getOauthBindStatus(flowRef: string): Promise<BindStatus> {
      const action = 'getOauthBindStatus'
      const client = await transport.get(
        action,
        `${BIND_PATH}/status`,
        { flow_ref: flowRef },
        { timeout: 10_000 },
      )
      const { status: httpStatus } = client
      const body = recordOf(client.data)
      if (httpStatus === 404 || httpStatus === 405) throw new OauthBindUnsupportedError(action)
      if (httpStatus >= 400) {
        const errorCode = filledText(body.error) ?? 'bind_status_failed'
        throw new OauthBindRefusedError({ action, httpStatus, errorCode, message: wireText(body.message) })
      }
      if (SUCCESS_STATUSES.includes(body.status))
        return parseStatus(typeof body.stage !== 'string' && isRecord(body.data) ? body.data : body)
      log.warn(`[MailApi] ${action} unrecognised_envelope`, { status: body.status, treatedAs: 'pending' })
      return { stage: 'pending' }
    },

    /** Redeems a claim. Never retried, since the first request uses it up. */
    async completeOauthBind({ bindCode, codeVerifier, via }: Redeem): Promise<BindResult> {
      const action = 'completeOauthBind'
      const body = { bind_code: bindCode, code_verifier: codeVerifier, ...(via && { via }) }
      const client = await transport.post(action, `${BIND_PATH}/complete`, body, { timeout: 60_000 })
      return parseResult(_unwrapOauthBind(client, action))
    },
  }
}

const startBody = ({ loginHint, targetEmail, clientRef, ...request }: BindRequest) => ({
  provider: request.provider,
  scopes: request.scopes,
  code_challenge: request.codeChallenge,
  code_challenge_method: 'S256',
  platform: request.platform,
  client_source: request.clientSource,
  force_account_selection: request.forceAccountSelection === true,
  ...(loginHint && { login_hint: loginHint }),
  ...(targetEmail && { target_email: targetEmail }),
  ...(clientRef && { client_ref: clientRef }),
})

/**
 * Reads an answer. The server sends the same 401 for a claim that is expired, used, or shown with another
 * verifier.
 */
const _unwrapOauthBind = ({ status: httpStatus, data }: FinishedRequest, action: string): WireRecord => {
  if (httpStatus === 404) throw new OauthBindUnsupportedError(action)
  const body = recordOf(data)
  if (httpStatus < 400 && wireNumber(body.status) === 0) return _unwrap(data, action)
  throw new OauthBindRefusedError({
    action,
    httpStatus,
    errorCode: filledText(body.error) ?? (httpStatus === 401 ? 'bind_refused' : 'bind_failed'),
    message: wireText(body.message),
    sovereignCloud: filledText(body.sovereign_cloud),
    mailProvider: filledText(body.mail_provider),
    allowedDomains: normalizeAllowedDomains(body.allowed_domains),
  })
}

const parseStatus = (fields: WireRecord): BindStatus =>
  omitUndefined({
    stage: wordOf(['authorized', 'declined', 'expired'], fields.stage) ?? 'pending',
    bindCode: filledText(fields.bind_code),
    provider: filledText(fields.provider),
    error: filledText(fields.error),
    intervalMs: wireNumber(fields.interval) > 0 ? secondsAsMs(fields.interval) : undefined,
  })

const parseResult = (answer: WireRecord): BindResult => {
  const [mergedInto, requestedEmail, warning] = [
    answer.merged_into,
    answer.requested_email,
    answer.warning,
  ].map(filledText)
  return {
    provider: wireText(answer.provider),
    platform: wireText(answer.platform),
    accounts: stringsIn(answer.accounts),
    ...(mergedInto && requestedEmail && { mergedInto, requestedEmail }),
    ...(warning && { warning }),
  }
}
