/*
 * Takes the browser bind of a mailbox through a local backend, from the start request over the
 * consent page to the redeemed claim. `getClaim` performs the first two steps and keeps the
 * verifier of the start together with the bind code of the link, since a redeem needs both. The
 * tests steer the backend in two ways: `backend.store` changes how it behaves, while
 * `backend.faults.plan` replaces, delays or drops the answers of one endpoint. Accounts are
 * counted afterwards, because a refused bind must leave them as they were.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { type Answer, json, ok } from '#local-backend/answers.ts'
import { accountTroubles } from '#local-backend/mail/accounts.ts'
import { consentScript } from '#local-backend/oauth/consents.ts'
import { OauthBindUnsupportedError } from '#main/session/bind/bind-errors.ts'
import { readRoute } from '#main/session/links/link-routes.ts'
import { answerConsent, startBind } from '#tests/support/bind-mailbox.ts'
import { captureLog } from '#tests/support/captured-log.ts'
import { openMailApi } from '#tests/support/open-mail-api.ts'
import type { EmailApiService } from '../email-api-service.ts'
import type { BindRequest } from './oauth-bind.ts'

const START = 'POST /api/oauth/bind/start'
const STATUS = 'GET /api/oauth/bind/status'
const COMPLETE = 'POST /api/oauth/bind/complete'
const TOOLS = 'GET /api/personalization/get_installed_custom_tools'

/**
 * The bind code is read from the query of the link to which the consent leads, and the verifier
 * never passes through the browser. A partial `request` changes only the start.
 */
const getClaim = async (api: EmailApiService, request?: Partial<BindRequest>) => {
  const { authorizeUrl, verifier } = await startBind(api, request)
  const link = await answerConsent(authorizeUrl, 'Allow')
  return { bindCode: link.searchParams.get('bind_code') ?? '', codeVerifier: verifier }
}

test('a wrong verifier, a used claim and an expired one get the same refusal and no account', async () => {
  const { api, mail } = await openMailApi()
  // Two claims are needed: the second lends its verifier to the first redeem, and is itself still
  // unused when the clock moves past its end.
  const [first, second] = [await getClaim(api), await getClaim(api)]
  // Spreading an error copies only its enumerable fields, and `message` is not one of them, so it
  // is added by hand. The refusals can then be compared as whole objects.
  const refusalOf = (redeem: typeof first) =>
    api.completeOauthBind(redeem).catch(error => ({ ...error, message: error.message }))
  const wrongVerifier = await refusalOf({ ...first, codeVerifier: second.codeVerifier })
  expect(wrongVerifier).toMatchObject({
    name: 'OauthBindRefusedError',
    httpStatus: 401,
    errorCode: 'bind_refused',
  })
  // The first claim now comes with its own verifier and is refused all the same, since the failed
  // attempt has used it up.
  expect(await refusalOf(first)).toEqual(wrongVerifier)
  // Five minutes are the 300 seconds of a claim. Without fake timers, vitest mocks only the date
  // here, so requests still run in real time.
  vi.setSystemTime(Date.now() + 5 * 60_000)
  // Registered as a hook, so that a failing expectation below does not leave the mocked date to
  // the next tests.
  onTestFinished(() => void vi.useRealTimers())
  expect(await refusalOf(second)).toEqual(wrongVerifier)
  // The backend starts with three accounts, so the same number shows that no refused redeem has
  // added one.
  expect(mail.all).toHaveLength(3)
})

test('each refusal with a code contains what the user must be told', async () => {
  const { api, backend, mail } = await openMailApi()
  const details = {
    account_limit_exceeded: { sovereignCloud: undefined, mailProvider: undefined, allowedDomains: undefined },
    mailbox_sovereign_cloud_mismatch: { sovereignCloud: 'china' },
    mailbox_hosted_elsewhere: { mailProvider: 'google' },
    mailbox_domain_not_allowed: { allowedDomains: 'mailmoor.example,ellison-partner.example' },
  }
  for (const [errorCode, told] of Object.entries(details)) {
    backend.store.of(consentScript).refusal = errorCode
    // `getClaim` is awaited outside the expectation. An error in the start or the consent
    // therefore fails the test and cannot pass for the refusal of the redeem.
    const redeem = api.completeOauthBind(await getClaim(api, { provider: 'microsoft' }))
    await expect(redeem).rejects.toMatchObject({ httpStatus: 400, errorCode, ...told })
  }
  expect(mail.all).toHaveLength(3)
})

test('a reconnect repairs its own account and cannot bind another', async () => {
  const { api, backend, mail } = await openMailApi()
  const { accountId, owner } = mail.of('outlook')
  // The address in upper case must still find the account, and the result below reports it in the
  // account's own spelling.
  const request = { provider: 'microsoft', targetEmail: owner.address.toUpperCase() }
  backend.store.of(accountTroubles).set(accountId, { needsReauth: true })
  const { authorizeUrl, targetEmailEnforced } = await startBind(api, request)
  expect(targetEmailEnforced).toBe(true)
  // Requests the allow address directly, with another mailbox than the target. The backend has to
  // refuse it, whatever the page would have offered.
  expect((await fetch(`${authorizeUrl}/allow?address=mara@harbour-trust.example`)).status).toBe(400)
  await expect(startBind(api, { targetEmail: owner.address })).rejects.toMatchObject({
    errorCode: 'target_not_found',
  })

  // `getClaim` starts a bind of its own. The flow above served only for the refused consent.
  const bound = await api.completeOauthBind(await getClaim(api, request))
  expect(bound).toEqual({ provider: 'microsoft', platform: 'outlook', accounts: [owner.address] })
  // Still three accounts, and the mark set above is gone: the existing account was repaired and no
  // fourth one added.
  expect((await api.listAccounts()).map(({ needsReauth }) => needsReauth)).toEqual([false, false, false])
})

test('a backend without the bind reports that, and its older page adds the account itself', async () => {
  const { api, backend, environment, mail } = await openMailApi()
  backend.store.of(consentScript).lacksBind = true
  const redeem = { bindCode: 'claim', codeVerifier: '' }
  // The status request has its own check, which also accepts a 405, while the other two share
  // `_unwrapOauthBind`. Each is therefore tried.
  for (const request of [
    () => startBind(api),
    () => api.getOauthBindStatus('flow'),
    () => api.completeOauthBind(redeem),
  ])
    await expect(request()).rejects.toBeInstanceOf(OauthBindUnsupportedError)

  // The older page gets no challenge. The encrypted id alone tells it which user is asking, and
  // `attempt=4` must come back in the link.
  const query = {
    scopes: 'email,calendar,contacts',
    redirect_url: 'vedovud://oauth/redirect?flow=mail_bind&attempt=4',
    encrypted_dorov_id: await api.getEncryptedDorovId(),
  }
  const pageWith = (change?: object) =>
    environment.getURL(`/api/oauth/microsoft/incremental?${new URLSearchParams({ ...query, ...change })}`)
  expect((await fetch(pageWith({ encrypted_dorov_id: 'guessed' }))).status).toBe(401)
  expect((await fetch(pageWith({ redirect_url: 'javascript:alert(1)' }))).status).toBe(400)
  expect(readRoute(await answerConsent(pageWith(), 'Deny'))).toMatchObject({
    params: { ok: 'false', cancelled: 'true' },
  })
  expect(mail.all).toHaveLength(3)
  expect(readRoute(await answerConsent(pageWith(), 'Allow'))).toMatchObject({
    params: { ok: 'true', attempt: '4' },
  })
  expect(mail.all.at(3)?.accountId).toBe('outlook-mara@harbour-trust.example')
})

test('answers of other servers are understood, and a redeem is posted once', async () => {
  const { api, backend } = await openMailApi()
  const requests = {
    // The verifier is made on this side and is not part of the answer, so it is taken out before
    // the comparison.
    [START]: () => startBind(api).then(({ verifier, ...started }) => started),
    [STATUS]: () => api.getOauthBindStatus('flow'),
    [COMPLETE]: () => api.completeOauthBind({ bindCode: 'claim', codeVerifier: 'verifier' }),
  }
  // A text as the expected value is an error message, since the loop reduces a failure to its
  // message. In the status answers, a `stage` at the top wins over `data`: "completed" is no known
  // stage and becomes "pending", and an interval of 2.5 seconds becomes 2500 ms. In the redeem, 7
  // is no address, and `merged_into` is dropped because `requested_email` is absent.
  const cases: [keyof typeof requests, Answer, unknown][] = [
    [
      START,
      ok({ bind_token: 't', authorize_url: 'u', target_email_enforced: 'true' }),
      { bindToken: 't', authorizeUrl: 'u', expiresIn: 300, flowRef: '' },
    ],
    [START, ok({ authorize_url: 'u' }), 'startOauthBind: credential missing in response'],
    [START, json({ status: -2 }), 'startOauthBind: bind_failed (HTTP 200)'],
    [
      STATUS,
      json({ status: 'ok', data: { stage: 'authorized', bind_code: 'c' } }),
      { stage: 'authorized', bindCode: 'c' },
    ],
    [
      STATUS,
      json({ stage: 'completed', interval: 2.5, data: { stage: 'declined' } }),
      { stage: 'pending', intervalMs: 2_500 },
    ],
    [STATUS, json({ status: 1, stage: 'declined' }), { stage: 'pending' }],
    [STATUS, json({}, 403), 'getOauthBindStatus: bind_status_failed (HTTP 403)'],
    [COMPLETE, ok({ accounts: [7, 'a'], merged_into: 'b' }), { provider: '', platform: '', accounts: ['a'] }],
    [COMPLETE, { status: 200, body: '<html>' }, 'completeOauthBind: server returned non-object'],
  ]
  for (const [endpoint, answer, expected] of cases) {
    backend.faults.plan(endpoint, { answer })
    expect(await requests[endpoint]().catch(error => error.message)).toEqual(expected)
  }
  // The redeem takes effect, but its answer is lost. A retry would present a used claim and hide
  // that.
  backend.faults.plan(COMPLETE, { drop: 'after-effect' })
  await expect(requests[COMPLETE]()).rejects.toMatchObject({ errorCode: 'NetworkError' })
  // Two redeems from the table and the dropped one make three. A retry would make four.
  expect(backend.requests.to(COMPLETE)).toHaveLength(3)
})

test("the user's token is fetched once, and one that arrives after the tokens were cleared is not kept", async () => {
  const { api, backend } = await openMailApi()
  const held = Promise.withResolvers<void>()
  backend.faults.plan(TOOLS, {
    heldUntil: held.promise,
    answer: ok({ encrypted_dorov_id: 'of the last user' }),
  })
  // This call has already taken hold of the old `user` object. Clearing puts a new one in its
  // place, so the late answer is stored where no later call looks.
  const late = api.getEncryptedDorovId()
  api.clearEncryptedDorovId()
  held.resolve()
  const lastToken = await late
  const token = await api.getEncryptedDorovId()
  expect(token).not.toBe(lastToken)
  expect(await api.getEncryptedDorovId()).toBe(token)
  // Three calls need two requests: the held one and one after the clearing. The last call is
  // answered from memory.
  expect(backend.requests.to(TOOLS)).toHaveLength(2)
})

test('no secret of a bind is logged, even when its requests fail', async () => {
  const readLog = captureLog()
  const { api, backend } = await openMailApi()
  const { authorizeUrl, bindToken, flowRef, verifier } = await startBind(api)
  await answerConsent(authorizeUrl, 'Allow')
  // The first poll uses up both drops, as the transport repeats the request once. The second poll
  // then gets its answer.
  backend.faults.plan(STATUS, { drop: 'before-effect' }, 2)
  await expect(api.getOauthBindStatus(flowRef)).rejects.toThrow()
  const { bindCode = 'no claim' } = await api.getOauthBindStatus(flowRef)
  await api.completeOauthBind({ bindCode, codeVerifier: verifier })
  await expect(api.completeOauthBind({ bindCode, codeVerifier: verifier })).rejects.toThrow()
  const secrets = [bindToken, flowRef, verifier, bindCode, await api.getEncryptedDorovId()]
  const log = await readLog()
  // Shows that the log was really captured, as the next check would also pass on an empty one.
  expect(log).toContain('getOauthBindStatus http_failed')
  expect(secrets.filter(secret => log.includes(secret))).toEqual([])
})

test('the user can only deny a bind to their own account, and the older page refuses it', async () => {
  const { api, environment } = (await openMailApi()).asOwnUser()
  const { authorizeUrl } = await startBind(api)
  const page = await (await fetch(authorizeUrl)).text()
  // The page offers no way to allow, and the next request shows that the backend refuses the allow
  // address even when it is requested directly.
  expect([page.includes('Only IMAP mailboxes work here'), page.includes('Allow')]).toEqual([true, false])
  expect((await fetch(`${authorizeUrl}/allow?address=mara@ellison-prints.example`)).status).toBe(400)
  const query = new URLSearchParams({
    scopes: 'gmail',
    redirect_url: 'vedovud://oauth/redirect',
    encrypted_dorov_id: await api.getEncryptedDorovId(),
  })
  expect((await fetch(environment.getURL(`/api/oauth/google/incremental?${query}`))).status).toBe(403)
  expect(await api.listAccounts()).toEqual([])
})
