/*
 * Runs createInboxRules against a local mail backend with a Gmail mailbox. The first two tests let
 * the backend act, and check where mail ends up and what a missing permission does. The last one
 * plans raw answers for the endpoint and checks which outcome or error each becomes, and how many
 * requests it took. Each test opens its own backend, but the steps within a test build on each
 * other.
 */
import { expect, test } from 'vitest'
import { type Answer, json } from '#local-backend/answers.ts'
import { missingPermissions } from '#local-backend/mail/accounts.ts'
import { connectMailbox } from '#local-backend/oauth/consents.ts'
import { openMailApi } from '#tests/support/open-mail-api.ts'
import { createEmailBrainApi } from '../../ai/brain/api.ts'
import { createInboxRules } from './inbox-rules.ts'

const ENDPOINT = 'POST /api/vu-zodar/inbox-rules/batch-create'

const openRules = async () => {
  const opened = await openMailApi({ messagesPerMailbox: 1 })
  const api = createEmailBrainApi(opened)
  const gmail = opened.mail.of('gmail')
  const filter = {
    id: 'r1',
    conditions: { from: ['ada@mail.test'] },
    actions: { move_to: 'Ada', mark_read: true },
  }
  const batch = { account: gmail.owner.address, provider: 'gmail', rules: [filter], applyToExisting: true }
  return {
    ...opened,
    gmail,
    // Changes replace whole fields of the batch. The last argument shortens the wait before the
    // second attempt to one millisecond.
    create: (changes: object = {}) => createInboxRules(api, { ...batch, ...changes }, 1),
    deliverFromAda: () => gmail.deliver({ from: { name: 'Ada', address: 'ada@mail.test' } }).id,
    // Reports the folders by name. A message that cannot be found gives no names and an undefined
    // unread state.
    placeOf(id: string) {
      const message = gmail.find(id)
      const names = gmail.folders
        .filter(folder => message?.folderIds.includes(folder.id))
        .map(({ name }) => name)
      return { names, unread: message?.unread }
    },
  }
}

test('a filter applies to existing and to new mail, and is created once', async () => {
  const { create, deliverFromAda, placeOf } = await openRules()
  const old = deliverFromAda()
  const gone = { existingOnly: true }
  // With existingOnly, no filter is created. As "r1" does not exist yet, its result is a failure.
  expect(await create(gone)).toEqual({ kind: 'done', results: [{ id: 'r1', status: 'failed' }] })
  // One message was processed: the one from Ada that was delivered before the filter existed. The
  // mailbox's other message does not match.
  const backfill = { ok: true, processed: 1 }
  expect(await create()).toEqual({ kind: 'done', results: [{ id: 'r1', status: 'created', backfill }] })
  expect(await create({ applyToExisting: false })).toEqual({
    kind: 'done',
    results: [{ id: 'r1', status: 'already_exists' }],
  })
  // The second message is delivered only when this list is built, after the filter was created. So
  // the loop covers one message moved afterwards and one filtered on arrival.
  for (const id of [old, deliverFromAda()]) expect(placeOf(id)).toEqual({ names: ['Ada'], unread: false })
  expect(await create({ rules: [{ id: 'r2', conditions: {}, actions: {} }] })).toEqual({
    kind: 'rejected',
    code: 'INVALID_RULE',
    ruleId: 'r2',
  })
})

test('an account that lacks the permission gets no filter before the user grants it', async () => {
  const { create, backend, gmail } = await openRules()
  const permissions = backend.store.of(missingPermissions)
  // Takes the permission for rules away from the account, until connectMailbox grants it again
  // below.
  permissions.set(gmail.accountId, ['rules'])
  expect(await create()).toEqual({
    kind: 'done',
    results: [{ id: 'r1', status: 'permission_denied' }],
    reauth: { platform: 'google', scopes: 'gmail,rules' },
  })
  connectMailbox(backend.store, 'google', gmail.owner.address)
  expect(await create()).toMatchObject({ results: [{ status: 'created' }] })
  const refused = [{ account: 'nobody@mail.test' }, { provider: 'outlook' }]
  // The index that map passes as a second argument is ignored, since create takes only the
  // changes.
  expect(await Promise.all(refused.map(create))).toEqual([
    { kind: 'rejected', code: 'ACCOUNT_NOT_FOUND' },
    { kind: 'rejected', code: 'UNSUPPORTED_PROVIDER' },
  ])
})

test('a busy server is asked once more, and every other answer is distinguished', async () => {
  const { create, backend } = await openRules()
  const later = json({}, 503)
  // The count is a string on purpose. The expected result leaves it out, and the absent "ok"
  // becomes false.
  const results = [{ id: 'r1', status: 'permission_denied', backfill: { unsupported: true, processed: '3' } }]
  const denied = { id: 'r1', status: 'permission_denied', backfill: { ok: false, unsupported: true } }
  const withAddress = (oauthUrl: unknown) => json({ results: [], reauth: { oauth_url: oauthUrl } })
  const consent = 'https://x.test/api/oauth'
  // Each case lists the answers in the order in which they are given. An outcome that is a string
  // is the message of the error thrown.
  const cases: [Answer[], unknown][] = [
    [[later, json({ results })], { kind: 'done', results: [denied] }],
    [[json({}, 429), later], { kind: 'unavailable' }],
    [[json({}, 409)], { kind: 'busy' }],
    [[json({}, 400)], { kind: 'rejected', code: 'INVALID_REQUEST' }],
    [[json({ results: [] }, 500)], 'inbox rules create failed: HTTP 500'],
    [[json({})], 'inbox rules create failed: HTTP 200'],
    [
      [json({ results: [...results, { id: 'r2', status: 'new' }] })],
      'inbox rules create returned an unreadable result',
    ],
    [
      [withAddress(`${consent}/microsoft/incremental?scopes=a&x=1&scopes=Mail.Read%20b&scopes=`)],
      { kind: 'done', results: [], reauth: { platform: 'outlook', scopes: 'Mail.Read b' } },
    ],
    [[withAddress(`${consent}/google/incremental?x_scopes=a`)], { kind: 'done', results: [] }],
    [[withAddress(`${consent}/google/incremental?scopes=%E0`)], { kind: 'done', results: [] }],
    [
      [json({ results: [], reauth_blocked: 'not_owner' })],
      { kind: 'done', results: [], reauthBlocked: 'not_owner' },
    ],
    [[json({ results: [], reauth_blocked: 'other' })], { kind: 'done', results: [] }],
  ]
  for (const [answers, outcome] of cases) {
    for (const answer of answers) backend.faults.plan(ENDPOINT, { answer })
    // Empties the log, so that the count below covers this case alone.
    backend.requests.all.length = 0
    expect(await create().catch((error: Error) => error.message)).toEqual(outcome)
    // As many requests as planned answers means that a second attempt follows 429 and 503, and no
    // other answer.
    expect(backend.requests.to(ENDPOINT)).toHaveLength(answers.length)
  }
})
