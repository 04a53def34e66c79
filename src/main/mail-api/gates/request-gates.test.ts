/*
 * Runs the gates against a local backend and judges them by two things: the error a caller gets,
 * and how many requests reached the backend. Planned answers stand in for the backend's own, and a
 * refusal that adds no request must have come from a gate. The account and folder tests go through
 * the whole mail API, while most tests of missing messages use a small reader that calls the gates
 * in the order a read needs. Folder blocks and missing messages are kept in module-level maps, so
 * they outlive a single set of gates.
 */
import { expect, test, vi } from 'vitest'
import { json } from '#local-backend/answers.ts'
import { trackingService } from '#main/foundation/tracking/service.ts'
import { openMailApi } from '#tests/support/open-mail-api.ts'
import { unwrapAnswer } from '../transport/envelope.ts'
import { createTransport } from '../transport/transport.ts'
import {
  clearAccountFolderRejections,
  clearFolderIdRejection,
  isFolderIdRejected,
  liftForRefreshedTree,
} from './folder-id-gate.ts'
import type { ReadTarget } from './message-gates.ts'
import {
  clearMessageGone,
  clearMessageGoneForAccount,
  isMessageGone,
  markMessageGone,
  observeGate,
  releaseGateObservation,
  resetMessageGoneGate,
} from './message-gone-gate.ts'
import { createRequestGates } from './request-gates.ts'

const LIST = 'POST /api/vu-zodar/mailbox/emails/sync'
const READ = 'POST /api/vu-zodar/emails/read'

test('the third refusal in a row stops an account, and the application is told once', async () => {
  const { api, mail, backend } = await openMailApi()
  const { accountId } = mail.of('gmail')
  // The listener's promise rejects on purpose. The expectations below still see needs_reauth, so a
  // failing listener must not change what the caller of a request gets.
  const told = vi.fn(() => Promise.reject(new Error('The listener is broken')))
  api.setNeedsReauthHandler(told)
  const dead = { answer: json({ needs_reauth: true, message: 'The grant was withdrawn' }, 401) }
  const list = () => api.listEmails({ accountId })
  const expectRefused = () => expect(list()).rejects.toMatchObject({ code: 'needs_reauth', httpStatus: 401 })

  backend.faults.plan(LIST, dead, 2)
  await expectRefused()
  await expectRefused()
  // The success between the refusals starts the count again. Without it, the first refusal of the
  // next batch would be the third and would already stop the account.
  await list()
  backend.faults.plan(LIST, dead, 3)
  await expectRefused()
  await expectRefused()
  expect(told).not.toHaveBeenCalled()
  await expectRefused()
  // Two refusals, one success and three refusals make six requests.
  expect(backend.requests.to(LIST)).toHaveLength(6)

  await expect(list()).rejects.toMatchObject({ code: 'needs_reauth', retryable: false })
  await expect(api.fetchChanges({ accountId, historyId: '1' })).rejects.toMatchObject({
    code: 'needs_reauth',
  })
  // Counts requests on every route, so neither the list nor the change feed was sent once the
  // account had stopped.
  expect(backend.requests.all).toHaveLength(6)
  expect(told.mock.calls).toEqual([[accountId, 'The grant was withdrawn']])
  await api.listEmails({ accountId: mail.of('outlook').accountId })
})

test('answers that name no removed account block nothing, and one that does blocks at once', async () => {
  const { api, mail, backend } = await openMailApi()
  const { accountId } = mail.of('outlook')
  const told = vi.fn()
  api.setNeedsReauthHandler(told)
  const failureOf = (answer: object, status: number) => {
    backend.faults.plan(LIST, { answer: json(answer, status) })
    return expect(api.listEmails({ accountId })).rejects
  }
  // Four rounds go past the limit of three refusals in a row, so an answer that was wrongly
  // counted would stop the account and call the listener.
  for (let time = 0; time < 4; time++) {
    await failureOf({ status: 1, error_code: 'missing_scope' }, 403).toMatchObject({ code: 'missing_scope' })
    await failureOf({ status: 1, error: 'not_logged_in' }, 401).toMatchObject({ code: 'not_logged_in' })
    const brief = { error_code: 'account_not_found', retryable: true }
    await failureOf(brief, 404).toMatchObject({ code: 'http_404', httpStatus: undefined })
  }
  const disabled = { bucket: 'tenant_resource_disabled', recommended_client_action: 'ask_admin' }
  const refusal = { code: 'tenant_resource_disabled', httpStatus: 403, recommendedClientAction: 'ask_admin' }
  await failureOf(disabled, 403).toMatchObject(refusal)
  expect(told).not.toHaveBeenCalled()
  // The same body is sent with 500 and then with 401. On a server failure the status decides and
  // the advice to remove the account is ignored, so the listener hears of it once.
  await failureOf({ detail: { action: 'remove_account' } }, 500).toMatchObject({ code: 'http_5xx' })
  await failureOf({ detail: { action: 'remove_account' } }, 401).toMatchObject({ code: 'account_removed' })
  expect(told.mock.calls).toEqual([[accountId, 'account_removed']])
  // No answer is planned for this request. The 403 comes from the block itself, whereas the
  // server's refusal had status 401.
  await expect(api.listEmails({ accountId })).rejects.toMatchObject({
    code: 'account_removed',
    httpStatus: 403,
  })
})

test('a folder that the server refuses is requested once until it is unblocked, and others continue', async () => {
  const { api, mail, backend } = await openMailApi()
  const { accountId } = mail.of('gmail')
  const told = vi.fn()
  api.setFolderIdRejectedHandler(told)
  // A folder of the other account, so the backend refuses it without a planned answer.
  const folderId = mail.of('outlook').folderId('inbox')
  const expectRefused = () =>
    expect(api.listEmails({ accountId, folderId })).rejects.toMatchObject({
      code: 'invalid_folder_id',
      httpStatus: 400,
      retryable: false,
    })
  await expectRefused()
  await expectRefused()
  expect(backend.requests.to(LIST)).toHaveLength(1)
  await api.listEmails({ accountId, folderId: 'INBOX' })
  await api.listEmails({ accountId })
  // Apart from well-known names, folder ids keep their letter case in the key, so the upper-case
  // form counts as another folder.
  expect(isFolderIdRejected(accountId, folderId.toUpperCase())).toBe(false)

  // The first call removes the block and remembers the pair. The second finds nothing blocked and
  // returns false.
  expect([liftForRefreshedTree(accountId, folderId), liftForRefreshedTree(accountId, folderId)]).toEqual([
    true,
    false,
  ])
  await expectRefused()
  // The folder is blocked again, but its one lift is used up. Only the explicit clearing below
  // opens it again.
  expect(liftForRefreshedTree(accountId, folderId)).toBe(false)
  clearFolderIdRejection(accountId, folderId)
  await expectRefused()
  clearAccountFolderRejections(accountId)
  await expectRefused()
  // One refused request, two for other folders, and one more refusal after each of the three
  // unblockings: 1 + 2 + 3 = 6. The handler hears of the four refusals that came from the server,
  // not of those made locally.
  expect(backend.requests.to(LIST)).toHaveLength(6)
  expect(told.mock.calls).toEqual(Array(4).fill([accountId, folderId, 'invalid_folder_id']))
})

/** Reads like any operation, built from the gates. */
const openReader = async () => {
  const world = await openMailApi()
  const transport = createTransport(world)
  const gates = createRequestGates()
  const read = async (target: ReadTarget) => {
    gates._assertMessageNotGone(target, 'read')
    // Must be taken before the request is sent, so that a sign of life during the read outranks
    // its answer.
    const observation = observeGate(target.accountId, target.emailId)
    try {
      const client = await transport.post('readEmail', '/api/vu-zodar/emails/read', {
        email_id: target.emailId,
      })
      // Both checks look at a 404. A stale id has to throw here, before the answer can be taken as
      // proof that the message is gone.
      gates._assertStaleResource(client, 'readEmail')
      // This only remembers the message. The read itself fails in the unwrapping below.
      gates._armMessageGoneGate(target, client, 'read', observation)
      return unwrapAnswer(client, 'readEmail')
    } finally {
      // Also runs when the read fails. A leftover observer would make later sightings of the
      // message take up an entry although nobody is reading it.
      releaseGateObservation(observation)
    }
  }
  const gone = { answer: json({ status: 'email_not_found', message: 'No such message' }, 404) }
  return { ...world, read, gone }
}

test('a missing message is requested once, until it is seen alive', async () => {
  const { backend, read, gone } = await openReader()
  const target = { accountId: 'gmail-a@mail.example', emailId: '18c0ffee18c0ffee' }
  const track = vi.spyOn(trackingService, 'track').mockReturnValue(undefined)
  backend.faults.plan(READ, gone, 100)
  await expect(read(target)).rejects.toMatchObject({ code: 'email_not_found' })
  const refusal = await read(target).catch((error: unknown) => error)
  // Spreading copies the error's own enumerable fields, which leaves out the message, and toEqual
  // ignores fields that are undefined. The local refusal therefore carries no HTTP status.
  expect({ ...(refusal as object) }).toEqual({ name: 'MailApiError', status: -1, code: 'email_not_found' })
  for (let time = 0; time < 300; time++) await read(target).catch(() => undefined)
  expect(backend.requests.to(READ)).toHaveLength(1)
  const counts = track.mock.calls.map(([, properties]) => properties?.suppressed_count)
  track.mockRestore()
  // The first event reports the marking and has no count. The refusal above and the 300 in the
  // loop make 301, of which only these six counts are reported.
  expect(counts).toEqual([undefined, 1, 5, 20, 50, 100, 200])

  clearMessageGone(target.accountId, target.emailId)
  // The text is the server's own. A local refusal would say that the email no longer exists.
  await expect(read(target)).rejects.toThrow('No such message')
  expect(backend.requests.to(READ)).toHaveLength(2)
})

test('messages that may still exist never count as gone', async () => {
  const { backend, read, gone } = await openReader()
  const accountId = 'outlook-a@mail.example'
  const stale = { answer: json({ status: 1, bucket: 'stale_resource_id' }, 404) }
  backend.faults.plan(READ, stale)
  await expect(read({ accountId, emailId: 'draft' })).rejects.toMatchObject({ code: 'stale-resource' })
  backend.faults.plan(READ, { answer: json({ detail: 'Not Found' }, 404) })
  await expect(read({ accountId, emailId: 'routed' })).rejects.toMatchObject({ code: 'http_404' })
  backend.faults.plan(READ, gone, 100)
  // Two reads of a group's post, one recognised by its group and one by its folder, then an IMAP
  // account, then an IMAP reference under another kind of account.
  const targets = [
    { accountId, emailId: 'post', groupId: 'team' },
    { accountId, emailId: 'post', folderId: 'group-team' },
    { accountId: 'imap-a@mail.example', emailId: '7' },
    { accountId, emailId: 'imap:v2:inbox:1:7' },
  ]
  for (const target of targets) await expect(read(target)).rejects.toMatchObject({ code: 'email_not_found' })
  // A local refusal has the same code as the server's answer, so the loop above cannot tell them
  // apart. The gate has to be asked directly.
  for (const { accountId: account, emailId } of targets) expect(isMessageGone(account, emailId)).toBe(false)
})

test('an answer older than the last sign of life blocks nothing', async () => {
  const { backend, read, gone } = await openReader()
  const target = { accountId: 'gmail-a@mail.example', emailId: 'a' }
  const { accountId, emailId } = target
  // The two events defeat the late answer in different ways. A sighting gives the entry a higher
  // number than the observation holds, and a reset changes the epoch.
  for (const event of [() => clearMessageGone(accountId, emailId), resetMessageGoneGate]) {
    const count = backend.requests.to(READ).length
    backend.faults.plan(READ, { ...gone, delayMs: 50 })
    const reading = expect(read(target)).rejects.toMatchObject({ code: 'email_not_found' })
    // The event must fall between the sending of the request and its answer, which the delay holds
    // back.
    await backend.requests.waitFor(READ, count + 1)
    event()
    await reading
    expect(isMessageGone(accountId, emailId)).toBe(false)
  }
  markMessageGone(accountId, emailId)
  // This account id begins with the other one. The separator that ends the account part of a key
  // keeps the clearing from reaching it.
  markMessageGone(`${accountId}.org`, emailId)
  clearMessageGoneForAccount(accountId)
  expect([isMessageGone(accountId, emailId), isMessageGone(`${accountId}.org`, emailId)]).toEqual([
    false,
    true,
  ])
})

test('the list of missing messages drops the one that was not requested for the longest time', () => {
  resetMessageGoneGate()
  // Fills the list to its limit of 2000 entries, with 0 as the oldest.
  for (let id = 0; id < 2000; id++) markMessageGone('a', `${id}`)
  const gates = createRequestGates()
  // A refused read moves its entry to the newest place. That leaves 1 as the oldest, and the next
  // new message pushes it out.
  gates._noteSuppressedGoneRead({ accountId: 'a', emailId: '0' }, 'open')
  markMessageGone('a', 'new')
  expect(['0', '1', '2', 'new'].map(id => isMessageGone('a', id))).toEqual([true, false, true, true])
  resetMessageGoneGate()
})
