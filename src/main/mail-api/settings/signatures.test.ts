/*
 * Exercises the signature requests against the local backend: the defaults per account, large
 * contents, and answers with odd or empty entries. Planned faults replace single backend answers
 * where the backend would not produce such data itself. The last test also covers templates,
 * sender name and From address, because all of them must turn an HTTP error into a rejection even
 * when its body looks like a good answer.
 */
import { expect, test } from 'vitest'
import { json, ok, refusal } from '#local-backend/answers.ts'
import type { Endpoint } from '#local-backend/router.ts'
import { openMailApi } from '#tests/support/open-mail-api.ts'

const SIGNATURES = '/api/vu-zodar/settings/signatures'

test('an account has its own signature, none, or the default, and a deleted signature is nobody’s default', async () => {
  const { api, backend } = await openMailApi()
  const { signatures, defaultSignatureId } = await api.createSignature({
    name: 'New',
    content: '<b>M</b>',
    isDefault: true,
    source: null,
  })
  // The sample data already holds two signatures. The new one comes last and is the only default.
  expect(signatures.map(({ isDefault }) => isDefault)).toEqual([false, false, true])
  const id = defaultSignatureId ?? ''

  await api.updateSignature(id, { isDefaultFor: ['a', 'b'] })
  // Only the given field arrives. The client sets the others to undefined, and JSON leaves those
  // out, so name and content stay as they are.
  expect(backend.requests.all.at(-1)?.json()).toEqual({ is_default_for: ['a', 'b'] })
  // Null removes an account's own choice, so `b` disappears from the map and from `isDefaultFor`.
  // The word `none` is stored as a choice of its own: no signature for `c`.
  const changed = await api.setSignatureAccountDefaults({ b: null, c: 'none' })
  expect(changed.defaultSignaturePerAccount).toEqual({ a: id, c: 'none' })
  expect(changed.signatures[2]).toMatchObject({
    content: '<b>M</b>',
    isDefault: true,
    isDefaultFor: ['a'],
    source: null,
  })

  // Deleting takes the general default and the entry of `a` along, since both pointed to this
  // signature. The `none` of `c` refers to no signature and stays.
  expect(await api.deleteSignature(id)).toEqual({
    signatures: signatures.slice(0, 2),
    defaultSignatureId: null,
    defaultSignaturePerAccount: { c: 'none' },
  })
})

test('a signature with several pictures is stored', async () => {
  const { api } = await openMailApi()
  // Three pictures of 400,000 characters each make more than 1.2 million characters, sent once to
  // create and once more to update.
  const content = `<img src="data:image/png;base64,${'A'.repeat(400_000)}">`.repeat(3)
  const { signatures } = await api.createSignature({ name: 'Logos', content, isDefault: false, source: null })
  const { id = '' } = signatures.at(-1) ?? {}
  const changed = await api.updateSignature(id, { content: `${content}<p>Mara</p>` })
  expect(changed.signatures.at(-1)?.content).toBe(`${content}<p>Mara</p>`)
})

test('empty entries are dropped, even from the signatures of a provider', async () => {
  const { api, backend, mail } = await openMailApi()
  // Each entry fails in its own way: an empty id drops the signature, an unknown source becomes
  // null, and empty text, a number and null are all no signature id.
  const odd = {
    signatures: [{ id: '' }, { id: 's', source: 'other' }],
    default_signature_per_account: { a: '', b: 5, c: null },
  }
  backend.faults.plan(`GET ${SIGNATURES}`, { answer: ok(odd) })
  const listed = await api.listSignatures()
  expect(listed.signatures).toMatchObject([{ id: 's', source: null, appliedAccounts: [] }])
  expect(listed.defaultSignaturePerAccount).toEqual({})

  const { accountId } = mail.of('gmail')
  expect(await api.syncGmailSignatures(accountId)).toMatchObject({
    count: 2,
    signatures: [{ isPrimary: true }, { isPrimary: false }],
  })
  await expect(api.syncOutlookSignatures(accountId)).rejects.toMatchObject({ code: 'account_not_connected' })
  // The first entry has neither name nor content and is dropped. The answer gives no count, so the
  // one remaining entry is counted.
  backend.faults.plan(`POST ${SIGNATURES}/sync-gmail`, {
    answer: ok({ signatures: [{ email: 'a' }, { name: 'n' }] }),
  })
  expect(await api.syncGmailSignatures(accountId)).toMatchObject({ count: 1 })
})

test('an HTTP error is never an empty list of signatures, a stored name or a cleared address', async () => {
  const { api, backend } = await openMailApi()
  const mailbox = { platform: 'gmail', accountEmail: 'a@x.example' }
  // The endpoint stands beside the call that uses it, so that a fault can be planned for exactly
  // the request that follows.
  const requests: readonly [Endpoint, () => Promise<unknown>][] = [
    [`GET ${SIGNATURES}`, api.listSignatures],
    [`POST ${SIGNATURES}/sync-gmail`, () => api.syncGmailSignatures('gmail-a@x.example')],
    ['GET /api/vu-zodar/settings/mail-templates', api.listMailTemplates],
    ['POST /api/vu-zodar/mailbox/accounts/sender-name', () => api.setSenderName(mailbox)],
    [
      'POST /api/vu-zodar/mailbox/accounts/preferred-from',
      () => api.setPreferredFromAddress({ ...mailbox, fromAddress: null }),
    ],
  ]
  // Holds a valid empty result for every endpoint above. Only the HTTP status can then cause the
  // rejection, not a missing field.
  const tempting = { signatures: [], templates: [], sender_name: '', preferred_from_address: null }
  for (const status of [403, 404, 500, 502]) {
    // Three bodies per status: a refusal keeps its own message, a plain object is reported by
    // status, and HTML is reported by status only from 500 up. With four statuses and five
    // endpoints that makes 60 cases.
    const answers = [
      [refusal(status, 'refused'), 'refused'],
      [json(tempting, status), `HTTP ${status}`],
      [
        { status, headers: { 'content-type': 'text/html' }, body: '<h1>No</h1>' },
        status < 500 ? 'server returned non-object' : `HTTP ${status}`,
      ],
    ] as const
    for (const [endpoint, request] of requests) {
      for (const [answer, message] of answers) {
        backend.faults.plan(endpoint, { answer })
        await expect(request(), `${endpoint} ${status}`).rejects.toThrow(message)
      }
    }
  }
})
