/*
 * Checks how raw answers become either a record or an error that callers can act on. Some tests
 * plan an answer in the local backend and send a real request, which covers the HTTP client too.
 * The others hand a value straight to the reading functions. Both ways compare the fields of the
 * error, since callers decide by these.
 */
import { expect, test } from 'vitest'
import { type Answer, json } from '#local-backend/answers.ts'
import { openMailApi } from '#tests/support/open-mail-api.ts'
import { parseUnresolvedRecipients, readProviderErrorFields } from '../mail-api-error.ts'
import { _unwrap, _unwrapImapSmtp, unwrapAnswer } from './envelope.ts'
import { createTransport } from './transport.ts'

const LIST = 'POST /api/vu-zodar/mailbox/emails/sync'
const ANY = 'GET /api/vu-zodar/any'

/**
 * Returns the result when nothing is thrown, so an unexpected success shows up as a mismatch. The
 * last check of the IMAP test uses this to read a success.
 */
const failureOf = (read: () => unknown): unknown => {
  try {
    return read()
  } catch (error) {
    return error
  }
}

const html: Answer = { status: 502, headers: { 'content-type': 'text/html' }, body: '<h1>Bad gateway</h1>' }
const noRecord = { name: 'MailApiError', message: 'any: server returned non-object', code: undefined }
const asStatus = (status: number) => ({ name: 'VURaziError', code: `HTTP_${status}`, status })
/**
 * The real status appears only in the text of the code. A `status` of 404 or 410 would tell
 * callers that the mail itself is gone.
 */
const asMissing = (status: number) => ({ code: `http_${status}`, status: -1, httpStatus: undefined })

test('no bad answer counts as success', async () => {
  const { api, mail, backend, ...access } = await openMailApi()
  const transport = createTransport(access)
  const { accountId } = mail.of('gmail')
  // The third item is the error of `listEmails` where it differs from that of `unwrapAnswer`. For
  // example, an envelope with status 500 keeps its code `refused` in `unwrapAnswer`, while the
  // list reports `http_5xx`.
  const cases: [Answer, bare: object, list?: object][] = [
    [html, asStatus(502), { code: 'http_5xx', httpStatus: 502 }],
    [json('', 200), noRecord, { message: 'listEmails: server returned non-object' }],
    [{ status: 200 }, noRecord, { message: 'listEmails: server returned non-object' }],
    [json([], 400), asStatus(400)],
    [json({ emails: [] }, 400), asStatus(400)],
    [json({ threads: [] }, 404), asMissing(404)],
    [json([], 410), asMissing(410)],
    [json({ detail: 'Conflict' }, 409), asStatus(409)],
    [json([], 500), asStatus(500), { code: 'http_5xx', httpStatus: 500 }],
    [json({ status: 4, error: 'refused', message: 'No' }, 500), { code: 'refused' }, { code: 'http_5xx' }],
    [json({ status: 4, error: 'refused', message: 'No' }), { code: 'refused', status: 4, message: 'No' }],
  ]
  // Without a third item, both ways must end in the same error.
  for (const [answer, bare, list = bare] of cases) {
    backend.faults.plan(LIST, { answer })
    await expect(api.listEmails({ accountId }), JSON.stringify(answer)).rejects.toMatchObject(list)
    backend.faults.plan(ANY, { answer })
    const client = await transport.get('any', '/api/vu-zodar/any')
    expect(
      failureOf(() => unwrapAnswer(client, 'any')),
      JSON.stringify(answer),
    ).toMatchObject(bare)
  }
  // Any successful HTTP status will do, and a record without a `status` field is a payload.
  backend.faults.plan(ANY, { answer: json({ settings: 1 }, 201) })
  expect(unwrapAnswer(await transport.get('any', '/api/vu-zodar/any'), 'any')).toEqual({ settings: 1 })
})

test('the back-off of the header takes precedence over that of the body', async () => {
  const { api, mail, backend } = await openMailApi()
  // The body advises 3 seconds and the header 7, so the result shows which one was used.
  const answer = json({ retry_after_seconds: 3, detail: { provider: 'gmail', reason: 'quota' } }, 429)
  const headers = { ...answer.headers, 'retry-after': '7' }
  const list = () => api.listEmails({ accountId: mail.of('gmail').accountId })
  backend.faults.plan(LIST, { answer: { ...answer, headers } })
  const advice = { code: 'rate_limited', httpStatus: 429, provider: 'gmail', reason: 'quota' }
  await expect(list()).rejects.toMatchObject({ ...advice, retryAfterMs: 7000 })
  // The same answer without the header falls back to the body: 3 seconds become 3000 ms.
  backend.faults.plan(LIST, { answer })
  await expect(list()).rejects.toMatchObject({ ...advice, retryAfterMs: 3000 })
  const edge = { status: 503, headers: { 'X-Edge-Outcome': 'not-delivered' } }
  backend.faults.plan(LIST, { answer: edge })
  await expect(list()).rejects.toMatchObject({ code: 'http_5xx', edgeNotDelivered: true })
  const data = { retry_after_seconds: 3 }
  // The IMAP reader follows the same order: the 7000 ms that the client took from the header win
  // over the 3 seconds in the data.
  const connecting = { status: 429, ok: false, data, retryAfterMs: 7000, edgeNotDelivered: false }
  expect(failureOf(() => _unwrapImapSmtp(connecting, 'connect'))).toMatchObject({ retryAfterMs: 7000 })
})

// Only the number 0 means success, so null and the text `0` fail as well. A `status` that is no
// number is reported as -1, and the code is the first text among `error`, `error_code` and
// `status`. Words outside the known lists, such as `flat`, are dropped, while a null address is
// kept. The advised wait may come from `detail`, where 1.5 seconds give 1500 ms, but `retryable`
// may not.
test.each<[envelope: object, error: object]>([
  [{ status: 'needs_reauth' }, { code: 'needs_reauth', status: -1, message: 'any failed' }],
  [
    { status: null, error: 5, error_code: 'odd' },
    { code: 'odd', errorCode: 'odd', status: -1 },
  ],
  [{ status: '0' }, { code: '0', status: -1 }],
  [
    { status: 1, from_identity_source: 'alias', group_kind: 'flat', attempted_from_address: null },
    { fromIdentitySource: 'alias', groupKind: undefined, attemptedFromAddress: null },
  ],
  [
    { status: 1, retryable: 'no', detail: { retryable: false, retry_after_seconds: 1.5 } },
    { retryAfterMs: 1500 },
  ],
  [{ status: 1, retry_after_seconds: -2, retry_with_same_key: 'true' }, { retryAfterMs: undefined }],
])('the envelope %j fails', (envelope, error) => {
  const failure = failureOf(() => _unwrap(envelope, 'any'))
  // Texts such as `no` and `true` are not booleans, so no case may yield a retry flag.
  expect(failure).toMatchObject({ retryWithSameKey: undefined, retryable: undefined, ...error })
})

test('a failed connection of an IMAP account gives the reason', () => {
  const read = (data: unknown, status = 422) =>
    failureOf(() =>
      _unwrapImapSmtp({ status, ok: false, data, retryAfterMs: null, edgeNotDelivered: false }, 'connect'),
    )
  // The provider's message is trimmed before it is cut, so the spaces do not use up any of the 300
  // characters. A wait of -2 seconds becomes 0, meaning no more waiting, whereas the general
  // envelope above drops it.
  const detail = {
    code: 'login_failed',
    reason: 'app_password_required',
    server: 'smtp',
    provider_message: `  ${'x'.repeat(500)}  `,
    login_attempted: false,
    retry_after_seconds: -2,
    action: 'reconnect',
  }
  expect(read({ detail })).toMatchObject({
    code: 'login_failed',
    reason: 'app_password_required',
    server: 'smtp',
    providerMessage: 'x'.repeat(300),
    loginAttempted: false,
    retryAfterMs: 0,
    recommendedClientAction: 'reconnect',
  })
  // A `detail` that is no record is ignored and the body is read instead. It has no code, so the
  // HTTP status supplies one.
  expect(read({ detail: 'No' })).toMatchObject({ code: 'http_422', message: 'connect HTTP 422' })
  // Only a reason in token form is passed on, not a sentence.
  expect(read({ reason: 'Ask your provider' })).toMatchObject({ reason: undefined })
  // Below 400 the usual envelope rules apply, so status 0 returns the whole record, even though
  // `ok` is false here.
  expect(read({ status: 0, ok: 1 }, 200)).toEqual({ status: 0, ok: 1 })
})

test('details of a refusal are read from the top level first, and invalid ones are left out', () => {
  // The null at the top level hides the deeper reason, while the error code is missing there and
  // so comes from `detail`.
  const body = { reason: null, detail: { reason: 'deeper', error_code: 'provider_down' } }
  expect(readProviderErrorFields(body, -1)).toEqual({ errorCode: 'provider_down' })
  // Blank names are dropped, and so is the entry whose `value` is a number, although it has a
  // `recipient`. Candidates keep only filled text.
  const listed = [
    ' ann ',
    '',
    { value: 5, recipient: 'b' },
    { name: 'bo', candidates: ['bo@x.example', ' ', 1] },
  ]
  expect(parseUnresolvedRecipients(listed)).toEqual([
    { value: 'ann' },
    { value: 'bo', candidates: ['bo@x.example'] },
  ])
  // When nothing usable remains the result is undefined, not an empty list.
  expect([parseUnresolvedRecipients([' ']), parseUnresolvedRecipients('ann')]).toEqual([undefined, undefined])
})
