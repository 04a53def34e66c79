/*
 * Runs the referral service against a local backend and compares its results with the requests
 * received and the people recorded as invited. Faults are planned per endpoint and used up in
 * order, one per request, so an empty plan lets one batch through before the fault meant for the
 * next. Most tests start from the same 250 candidates, who need three batches of at most 100. The
 * broken answers are made by changing one part of a good one.
 */
import { expect, test } from 'vitest'
import { type Answer, json } from '#local-backend/answers.ts'
import { startCampaigns } from '#local-backend/campaigns/campaigns.ts'
import { referrals } from '#local-backend/campaigns/referrals.ts'
import { sessions } from '#local-backend/sessions.ts'
import type { ReferralSendRequest } from '#shared/types/referral.ts'
import { openMailApi } from '#tests/support/open-mail-api.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { ReferralService } from './referral-service.ts'

const OVERVIEW = 'GET /api/vu-zodar/referral/v1/overview'
const SEND = 'POST /api/vu-zodar/referral/v1/send'
const INVALID_RESPONSE = { name: 'ReferralApiError', code: 'invalid_response', retryable: true }
const NO_JSON: readonly Answer[] = [{ status: 200, body: '<html>' }, { status: 200 }]

/** Opens a service with 250 people to invite, and a request for all of them. */
const openReferral = async () => {
  const opened = await openMailApi()
  startCampaigns(opened.backend.store)
  const books = opened.backend.store.of(referrals)
  // The limit lies above the 250 candidates, so the quota does not get in the way unless a test
  // lowers it.
  books.limit = 400
  books.invited.length = 0
  books.candidates = Array.from({ length: 250 }, (_, id) => ({
    recipient_id: `r${id}`,
    name: '',
    email: `${id}@x.example`,
  }))
  const request = {
    client_batch_id: 'send',
    generation_id: books.generationId,
    recipient_ids: books.candidates.map(candidate => candidate.recipient_id),
  }
  return { ...opened, books, request, referral: new ReferralService(opened) }
}

/** Merges each of `changes` into the part with its name. */
const changed = (answer: object, changes: Readonly<Record<string, unknown>>): Answer => {
  // Records are merged one level deep, while null, undefined and plain values replace the part. A
  // list inside a part is therefore replaced as a whole, as invited_people is below.
  const parts = new Map(Object.entries(answer))
  for (const [name, change] of Object.entries(changes))
    parts.set(name, change && typeof change === 'object' ? { ...parts.get(name), ...change } : change)
  return json(Object.fromEntries(parts))
}

test('the sample user has people to invite and a history of several pages, and cannot invite themselves', async () => {
  const opened = await openMailApi({ messagesPerMailbox: 1_000 })
  startCampaigns(opened.backend.store)
  const referral = new ReferralService(opened)
  const { access, roster, settlement } = await referral.getOverview()
  expect([access.can_invite, roster.total > 10]).toEqual([true, true])
  const pages = [settlement.invited_people]
  // The overview holds the first page, and its cursor leads to the others until one is null. The
  // spaces around the cursor show that the service accepts a padded one.
  for (let cursor = settlement.invited_people_next_cursor; cursor; ) {
    const page = await referral.getHistoryPage(` ${cursor} `)
    pages.push(page.items)
    cursor = page.next_cursor
  }
  expect(pages.length).toBeGreaterThan(2)
  // Counting distinct addresses proves that the pages together leave nobody out.
  expect(new Set(pages.flat().map(({ email }) => email)).size).toBe(settlement.accepted_invites)

  const own = new ReferralService(opened.asOwnUser())
  const request = { client_batch_id: 'a', generation_id: 'b', recipient_ids: ['c'] }
  for (const ask of [() => own.getOverview(), () => own.send(request)])
    await expect(ask()).rejects.toMatchObject({ status: 403, code: 'referral_unavailable', retryable: false })
})

test('a selection is sent in batches, and repeating it after a lost answer invites nobody twice', async () => {
  const { backend, books, referral, request } = await openReferral()
  backend.faults.plan(SEND, {})
  // The second batch takes effect but its answer is lost. The caller sees a network error although
  // 200 people are already invited.
  backend.faults.plan(SEND, { drop: 'after-effect' })
  await expect(referral.send(request)).rejects.toMatchObject({ errorCode: 'NetworkError' })
  const answer = await referral.send(request)
  expect(answer).toMatchObject({
    batch_id: 'send',
    state: 'accepted',
    accepted_count: 250,
    reward: { state: 'granted', amount: 25_000, accepted_count: 250 },
    quota: { used: 250 },
  })
  expect(answer.deliveries.map(delivery => delivery.recipient_id)).toEqual(request.recipient_ids)
  expect(books.invited).toHaveLength(250)
  // The repeated send starts again from the first batch with the same idempotency keys. That is
  // why five requests carrying 450 ids leave only 250 people invited.
  const batches = backend.requests
    .to(SEND)
    .map(
      sent =>
        `${sent.headers['idempotency-key']}: ${(sent.json() as ReferralSendRequest).recipient_ids.length}`,
    )
  expect(batches).toEqual(['send-0: 100', 'send-1: 100', 'send-0: 100', 'send-1: 100', 'send-2: 50'])
})

test('a user who signs in while invitations are being sent invites nobody', async () => {
  const { backend, books, environment, request, auth } = await openReferral()
  let sessionId = auth.getSessionId()
  // This service gets its own auth, so the session id can change in the middle of a send.
  const referral = new ReferralService({ environment, auth: { getSessionId: () => sessionId } })
  const signedIn = Promise.withResolvers<void>()
  backend.faults.plan(SEND, { heldUntil: signedIn.promise })
  // The expectation is attached before the send is released, so the rejection has a handler by the
  // time it comes.
  const refused = expect(referral.send(request)).rejects.toThrow('session_ended')
  await waitFor('the first batch', () => backend.requests.to(SEND).length === 1)
  sessionId = backend.store.of(sessions).open()
  signedIn.resolve()
  await refused
  // These 100 belong to the batch that was already under way when the session changed. The second
  // batch was not sent for the new user.
  expect(books.invited).toHaveLength(100)
})

test('the result of the second batch decides how a send ends', async () => {
  const { backend, books, referral, request } = await openReferral()
  // A limit of 150 leaves room for the first batch of 100 but not for a second one of 100. The
  // send then ends with what was accepted, and 50 invitations remain.
  books.limit = 150
  const first = await referral.send(request)
  expect(first).toMatchObject({ state: 'accepted', accepted_count: 100, quota: { remaining: 50 } })
  // Under a new batch id nothing has been accepted that could be returned, so the refusal itself
  // reaches the caller.
  await expect(referral.send({ ...request, client_batch_id: 'new' })).rejects.toMatchObject({
    code: 'roster_stale',
    action: 'refresh_overview',
  })

  // The first batch repeats the id used above, so it again reports 100 accepted people. Only the
  // second batch gets the given answer, and 200 recipients make exactly two batches.
  const sendWith = (answer: Answer, count = 200) => {
    backend.faults.plan(SEND, {})
    backend.faults.plan(SEND, { answer })
    return referral.send({ ...request, recipient_ids: request.recipient_ids.slice(0, count) })
  }
  // The rewards of both batches are added up, 10,000 and 10,000 to 20,000. The pending state and
  // the earlier expiry of the second one hold for the whole.
  const sooner = { state: 'pending', expires_at: '2020-01-01T00:00:00Z' }
  expect((await sendWith(changed(first, { reward: sooner }))).reward).toEqual({
    ...sooner,
    amount: 20_000,
    accepted_count: 200,
  })
  // One batch without a reward leaves the whole send without one, though all 200 people still
  // count.
  expect(await sendWith(changed(first, { reward: null }))).toMatchObject({
    accepted_count: 200,
    reward: null,
  })
  // Unlike the full quota above, a 503 in the second batch fails the whole send, even though the
  // first batch was accepted.
  await expect(sendWith(json({ error: { retryable: true } }, 503))).rejects.toMatchObject({
    message: 'Referral send failed.',
  })
  // 250 recipients would need three batches. Only two requests are added, because a batch that is
  // still processing stops the send.
  const sentBefore = backend.requests.to(SEND).length
  expect(await sendWith(changed(first, { state: 'processing' }), 250)).toMatchObject({
    state: 'processing',
    reward: null,
  })
  expect(backend.requests.to(SEND)).toHaveLength(sentBefore + 2)
})

test('an invalid request is not sent', async () => {
  const { backend, referral, request } = await openReferral()
  // Each change breaks one rule. Ids are compared without surrounding spaces, so "a" and " a" are
  // duplicates, and 129 characters and 101 recipients per batch are over their bounds.
  const changes = [
    { client_batch_id: ' ' },
    { client_batch_id: 'x'.repeat(129) },
    { generation_id: '' },
    { recipient_ids: [] },
    { recipient_ids: ['a', ' a'] },
    { recipient_ids: ['a', ' '] },
    { max_recipients_per_batch: 0 },
    { max_recipients_per_batch: 101 },
  ]
  const asked = [
    ...changes.map(change => referral.send({ ...request, ...change })),
    ...[' ', 'x'.repeat(2_049)].map(cursor => referral.getHistoryPage(cursor)),
  ]
  const refusal = { status: 400, code: 'invalid_request', retryable: false }
  await Promise.all(asked.map(answer => expect(answer).rejects.toMatchObject(refusal)))
  expect(backend.requests.to(SEND)).toEqual([])
})

test('an answer whose numbers do not add up is refused', async () => {
  const { backend, books, referral, request } = await openReferral()
  // Twelve invitations out of 400 leave 388, and 238 of the 250 candidates. The numbers below are
  // chosen to miss these by one.
  const few = { ...request, recipient_ids: request.recipient_ids.slice(0, 12) }
  const sent = await referral.send(few)
  const overview = await referral.getOverview()
  const noLimit = { invited_people_limit: undefined, invited_people_next_cursor: undefined }
  const everybody = { invited_people: books.invited }
  // These parts occur in both the overview and the send answer, so each change is tried on both.
  // The whole list with a limit of 50 fails because its cursor still promises more people.
  const brokenBooks = [
    { api_version: 2 },
    { quota: { remaining: 387 } },
    { quota: { scope: 'daily' } },
    { settlement: { state: 'exhausted' } },
    { settlement: { accepted_invites: 11 } },
    { settlement: { earned_credits: -1 } },
    { settlement: noLimit },
    { settlement: { ...everybody, ...noLimit, invited_people_next_cursor: null } },
    { settlement: everybody },
    { settlement: { ...everybody, invited_people_limit: 50 } },
    { settlement: { invited_people_next_cursor: undefined } },
    { settlement: { invited_people: [{ ...books.invited[0], email: '' }] } },
  ]
  // With a limit of 112 the quota itself adds up, 112 less 12 being 100, but the roster then lists
  // more people than may still be invited.
  const brokenOverviews = [
    { campaign: null },
    { access: { blocking_reasons: null } },
    { roster: { total: 237 } },
    { roster: { recipients: overview.roster.recipients.map(person => ({ ...person, name: null })) } },
    { roster: { eligible_total: 237 } },
    { roster: { generation_id: ' ' } },
    { roster: { ranking_strategy: 'random' } },
    { quota: { limit: 112, remaining: 100 } },
    { selection: { max_selected: 389 } },
    { content: { email_preview: { subject: 'Hello', body_template: ' ' } } },
  ]
  // Zero accepted people is refused here because the state still says accepted.
  const brokenSends = [
    { state: 'failed' },
    { accepted_count: 0, reward: null },
    { reward: undefined },
    { reward: { accepted_count: 11 } },
    { reward: { expires_at: 'soon' } },
    { deliveries: null },
  ]
  for (const [endpoint, ask, good, broken] of [
    [OVERVIEW, () => referral.getOverview(), overview, brokenOverviews],
    [SEND, () => referral.send(few), sent, brokenSends],
  ] as const) {
    for (const answer of [
      ...[...brokenBooks, ...broken].map(changes => changed(good, changes)),
      ...NO_JSON,
    ]) {
      backend.faults.plan(endpoint, { answer })
      await expect(ask(), String(answer.body)).rejects.toMatchObject(INVALID_RESPONSE)
    }
    // The counterpart to the refusals: the full list without limit and cursor is valid. The
    // service must also leave the missing cursor out instead of filling it in.
    backend.faults.plan(endpoint, { answer: changed(good, { settlement: { ...everybody, ...noLimit } }) })
    expect((await ask()).settlement).not.toHaveProperty('invited_people_next_cursor')
  }
})
