/*
 * Checks against a local backend when a list of signatures may be saved as the user's copy, and
 * when that copy may stand in for the server. The tests plan faults for a route and hold answers
 * back with a promise, so that a sign-out or a change falls at a known point of a request. Opening
 * a mailbox lists the signatures by itself, so the counts of listing requests include that one.
 */
import { expect, test } from 'vitest'
import { ok } from '#local-backend/answers.ts'
import { flushDeferredJsonWritesSync } from '#main/foundation/deferred-json.ts'
import { createMailbox, USER } from '#tests/support/mailbox/open-mailbox.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { changeSignatures, listSignatures } from './signatures.ts'

const ROUTE = 'GET /api/vu-zodar/settings/signatures'
const CREATION = 'POST /api/vu-zodar/settings/signatures'
const DOWN = { answer: { status: 400, headers: {}, body: 'down' } }

test('without the server a user has the signatures that it last confirmed, and no other user has them', async () => {
  const { api, backend, mailbox, open } = await createMailbox({ messagesPerMailbox: 0 })
  await open()
  await waitFor('the listing of the opening', () => mailbox.signatureCache.load(USER))
  await api.createSignature({ name: 'New', content: '<p>Ada</p>' })
  const confirmed = await listSignatures(mailbox)
  await waitFor('the copy', () => JSON.stringify(mailbox.signatureCache.load(USER)).includes('"New"'))

  // The fault has no end, so opening as the other user cannot fill a copy for that user either.
  // Without a copy, `listSignatures` throws the error on.
  backend.faults.plan(ROUTE, DOWN, Infinity)
  expect(await listSignatures(mailbox)).toEqual(confirmed)
  await open('other')
  await expect(listSignatures(mailbox)).rejects.toThrow()
})

test('a listing that outlasts its user neither saves nor loads a copy', async () => {
  const { backend, mailbox, service, open } = await createMailbox({ messagesPerMailbox: 0 })
  await open()
  const { fetchedAt } = await waitFor('the listing of the opening', () => mailbox.signatureCache.load(USER))
  const { promise: heldUntil, resolve: release } = Promise.withResolvers<void>()
  backend.faults.plan(ROUTE, { heldUntil })
  // One held answer succeeds and the other fails, so both ways through `listSignatures` meet the
  // sign-out. After it, the first must not save, and the second must throw although a copy exists.
  backend.faults.plan(ROUTE, { heldUntil, ...DOWN })
  const listings = Promise.allSettled([listSignatures(mailbox), listSignatures(mailbox)])
  await backend.requests.waitFor(ROUTE, 3)
  await service.close()
  release()
  expect((await listings).map(({ status }) => status).sort()).toEqual(['fulfilled', 'rejected'])
  flushDeferredJsonWritesSync()
  expect(mailbox.signatureCache.load(USER)?.fetchedAt).toBe(fetchedAt)
})

test('changes wait for each other, and those that still wait at a sign-out are not made', async () => {
  const { api, backend, mailbox, service, open } = await createMailbox({ messagesPerMailbox: 0 })
  await open()
  const steps: string[] = []
  const create = (name: string) =>
    changeSignatures(mailbox, async () => {
      steps.push(`${name} begins`)
      const payload = await api.createSignature({ name, content: '' })
      steps.push(`${name} ends`)
      return payload
    })
  await Promise.all(['A', 'B'].map(create))
  expect(steps).toEqual(['A begins', 'A ends', 'B begins', 'B ends'])

  const { promise: heldUntil, resolve: release } = Promise.withResolvers<void>()
  backend.faults.plan(CREATION, { heldUntil })
  const changes = Promise.allSettled(['C', 'D'].map(create))
  // The third creation is that of C, after A and B. D has sent nothing yet: it waits for its turn,
  // then finds another `userId` and throws before `change` runs.
  await backend.requests.waitFor(CREATION, 3)
  await service.close()
  release()
  expect((await changes)[1]?.status).toBe('rejected')
  expect(steps).not.toContain('D begins')
})

test('a list from before a change does not take the place of what the change has brought', async () => {
  const { api, backend, mailbox, open } = await createMailbox({ messagesPerMailbox: 0 })
  await open()
  await waitFor('the listing of the opening', () => mailbox.signatureCache.load(USER))
  const { promise: heldUntil, resolve: release } = Promise.withResolvers<void>()
  backend.faults.plan(ROUTE, { heldUntil, answer: ok({ signatures: [] }) })
  const earlier = listSignatures(mailbox)
  await backend.requests.waitFor(ROUTE, 2)
  // The change raises `signatureChangeCount` while the earlier listing is held. That listing still
  // returns its empty list, but no longer finds the count that it began with, and so saves
  // nothing.
  const changed = await changeSignatures(mailbox, () => api.createSignature({ name: 'New', content: '' }))
  release()
  await earlier
  flushDeferredJsonWritesSync()
  expect(mailbox.signatureCache.load(USER)?.payload).toEqual(changed)
})
