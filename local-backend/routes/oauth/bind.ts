// Connects a mailbox in two steps: the consent page issues a code, which the application gets by a link or by
// polling, and only redeeming this code adds the mailbox.

import { z } from 'zod'
import { sameEmail } from '#shared/mail/addresses.ts'
import { type Answer, json, ok, Refusal } from '../../answers.ts'
import { randomText } from '../../http/random-text.ts'
import {
  CONSENT_LIFE_MS,
  CONSENT_PATH,
  connectMailbox,
  consentScript,
  consents,
  OAUTH_PROVIDERS,
  type OauthProvider,
  offeredAddresses,
} from '../../oauth/consents.ts'
import { userRoute } from '../../router.ts'
import { SAMPLE_BIND_REFUSALS } from '../../sample/identities.ts'
import { challengeOf } from '../../sign-in-grants.ts'
import type { UserStore } from '../../store/user-store.ts'

/**
 * The code and the address exist in the authorized stage alone, so the stage must be checked
 * before reading them.
 */
type Stage = Readonly<
  { stage: 'pending' | 'completed' | 'declined' } | { stage: 'authorized'; bindCode: string; address: string }
>

/**
 * The state stays writable because one flow object is shared: the map holds it for polling and
 * redeeming, and the callback of the consent changes it in place.
 */
type Flow = Readonly<{ provider: OauthProvider; challenge: string; expiresAt: number }> & { state: Stage }

const BIND_PATH = '/api/oauth/bind'
const POLL_INTERVAL_SECONDS = 2

const Start = z.object({
  provider: z.enum(['google', 'microsoft']),
  scopes: z.string().min(1),
  code_challenge: z.string().min(43),
  code_challenge_method: z.literal('S256'),
  login_hint: z.string().optional(),
  target_email: z.string().optional(),
  client_ref: z.string().optional(),
})
const OfFlow = z.object({ flow_ref: z.string() })
const Redeem = z.object({ bind_code: z.string(), code_verifier: z.string() })

/** Running consents by the reference with which the application polls. */
const bindFlows = (): Map<string, Flow> => new Map()

/**
 * The three routes reach their flows through here, so a script with lacksBind makes them all
 * answer 404.
 */
const flowsOf = (store: UserStore): Map<string, Flow> => {
  if (store.of(consentScript).lacksBind) throw new Refusal(404, 'not_found')
  return store.of(bindFlows)
}

const refuse = (httpStatus: number, message: string, fields?: object): Answer =>
  json({ status: -2, message, ...fields }, httpStatus)

/**
 * An address means consent, a missing one refusal. The new stage is written to the shared flow, so
 * polling finds the same code that the returned link carries.
 */
const decide = (flow: Flow, address: string | undefined, clientRef: string | undefined): string => {
  const bindCode = randomText()
  flow.state = address ? { stage: 'authorized', bindCode, address } : { stage: 'declined' }
  const query = new URLSearchParams({
    ...(address ? { bind_code: bindCode } : { error: 'access_denied' }),
    provider: flow.provider,
    ...(clientRef && { client_ref: clientRef }),
  })
  return `vedovud://oauth/bind?${query}`
}

export default [
  userRoute(`POST ${BIND_PATH}/start`, (request, store) => {
    const flows = flowsOf(store)
    const { provider, target_email: target, ...asked } = request.readBody(Start)
    // A target takes precedence over the hint. The check below compares the first offered address
    // alone, so reconnecting relies on the target being first in this list.
    const addresses = offeredAddresses(store, provider, target ?? asked.login_hint)
    if (target && !sameEmail(addresses[0], target))
      return refuse(400, 'There is no such mailbox to reconnect', { error: 'target_not_found' })

    const expiresAt = Date.now() + CONSENT_LIFE_MS
    const flow: Flow = { provider, challenge: asked.code_challenge, expiresAt, state: { stage: 'pending' } }
    const flowRef = randomText()
    flows.set(flowRef, flow)
    const token = store.of(consents).ask({
      providerName: OAUTH_PROVIDERS[provider].name,
      addresses,
      expiresAt,
      // Keeps hold of this flow and the client_ref until the user decides on the page, after this
      // request is over.
      decide: address => decide(flow, address, asked.client_ref),
    })
    return ok({
      bind_token: token,
      authorize_url: `http://${request.headers.host}${CONSENT_PATH}/${token}`,
      expires_in: CONSENT_LIFE_MS / 1000,
      flow_ref: flowRef,
      ...(target && { target_email_enforced: true }),
    })
  }),

  userRoute(`GET ${BIND_PATH}/status`, (request, store) => {
    const flow = flowsOf(store).get(request.readQuery(OfFlow).flow_ref)
    // An unknown reference gets the same answer as a flow past its end. This applies in whatever
    // stage the flow is, so an unredeemed code is no longer handed out then.
    if (!flow || flow.expiresAt <= Date.now()) return ok({ stage: 'expired' })
    const { provider, state } = flow
    return ok({
      stage: state.stage,
      provider,
      interval: POLL_INTERVAL_SECONDS,
      ...(state.stage === 'authorized' && { bind_code: state.bindCode }),
      ...(state.stage === 'declined' && { error: 'access_denied' }),
    })
  }),

  /** Redeems a code. A failed attempt uses the code up too, and is not told why it failed. */
  userRoute(`POST ${BIND_PATH}/complete`, (request, store) => {
    const { bind_code: bindCode, code_verifier: verifier } = request.readBody(Redeem)
    const notAccepted = refuse(401, 'The claim was not accepted')
    // Matches authorized flows alone, so a code that was already redeemed finds nothing the second
    // time.
    const flow = flowsOf(store)
      .values()
      .find(({ state }) => state.stage === 'authorized' && state.bindCode === bindCode)
    if (flow?.state.stage !== 'authorized') return notAccepted
    // Takes out the old stage first: the next line replaces it, while its address is still needed
    // to connect the mailbox.
    const { provider, challenge, expiresAt, state } = flow
    // Must come before the expiry and the verifier are checked, or a wrong verifier could be
    // followed by another try with the same code.
    flow.state = { stage: 'completed' }
    if (expiresAt <= Date.now() || challengeOf(verifier) !== challenge) return notAccepted

    // A scripted refusal comes after the code is used up, so another try needs a new consent.
    const { refusal: error } = store.of(consentScript)
    if (error)
      return refuse(400, 'This mailbox cannot be connected', { error, ...SAMPLE_BIND_REFUSALS[error] })
    connectMailbox(store, provider, state.address)
    return ok({ provider, platform: OAUTH_PROVIDERS[provider].platform, accounts: [state.address] })
  }),
]
