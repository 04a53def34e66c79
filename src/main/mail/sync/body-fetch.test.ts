/*
 * Drives the body fetch through mailboxes on local test servers, first as part of a whole sync and
 * then by direct calls. In the sync tests a folder update starts the fetch, and the "bodiesLoaded"
 * event tells when to look at the database, since it is sent after the rows are stored. Some tests
 * wrap the batch read to slip a change in between the server's answer and the store. The direct
 * calls plan failing answers and count the requests that reach the backend.
 */
import { expect, test } from 'vitest'
import { json, refusal } from '#local-backend/answers.ts'
import { plainMessage } from '#tests/support/mail-servers/open-imap.ts'
import { openLiveInbox } from '#tests/support/mailbox/open-live-inbox.ts'
import { openImapSync } from '#tests/support/mailbox/open-sync.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { _fetchFullEmails } from './body-fetch.ts'

const BATCH_ROUTE = 'POST /api/vu-zodar/emails/read-batch'
const READ_ROUTE = 'POST /api/vu-zodar/emails/read'

/**
 * Neither an account block nor a passing failure, so the fallback to single reads goes ahead after
 * it.
 */
const REFUSED = refusal(400, 'refused')
const NEEDS_REAUTH = json({ needs_reauth: true }, 401)

test('a fetched body leaves its message under all labels, and brings no deleted message back', async () => {
  const inbox = await openLiveInbox('gmail')
  const { api, mailbox, accountId, storage } = inbox
  const labelled = mailbox.deliver({ folderIds: ['INBOX', 'Work'] }).id
  const deleted = mailbox.deliver().id
  const manager = inbox.startManager({
    emailApi: {
      ...api,
      async readEmailBatch(params) {
        const emails = await api.readEmailBatch(params)
        // The answer already holds the message, so a store that inserted rows would bring it back.
        await storage.deleteEmail(deleted)
        // Every answer names the inbox alone. If the store filed messages by it, the label "Work"
        // would be lost.
        return emails.map(email => ({ ...email, folderId: 'INBOX' }))
      },
    },
  })
  await manager.hydrate()
  const loaded = inbox.record('bodiesLoaded', manager)

  await manager.updateFolder(accountId, 'INBOX')
  await waitFor('the bodies', () => loaded.length > 0)
  // Two ids are asked for and one value comes back: the labelled message has its body, and the
  // deleted one has no row.
  expect(inbox.query('SELECT has_full_body FROM emails WHERE id IN (?, ?)', labelled, deleted)).toEqual([1])
  expect((await storage.getFoldersForEmail(labelled)).toSorted()).toEqual(['INBOX', 'Work'])
})

test('a slow body leaves the flags that have changed since it was read', async () => {
  const inbox = await openLiveInbox('gmail')
  const { api, mailbox, accountId, storage } = inbox
  const { id } = mailbox.deliver({ unread: true, starred: false })
  const manager = inbox.startManager({
    emailApi: {
      ...api,
      async readEmailBatch(params) {
        const emails = await api.readEmailBatch(params)
        mailbox.update(id, { unread: false, starred: true })
        // Brings the new flags into the cache while `emails` still holds the old ones. Storing the
        // answer whole would make the message unread and unstarred again.
        await manager.updateFolder(accountId, 'INBOX', { bypassThrottle: true, rerunAfterInFlight: true })
        return emails
      },
    },
  })
  await manager.hydrate()
  const loaded = inbox.record('bodiesLoaded', manager)

  await manager.updateFolder(accountId, 'INBOX')
  await waitFor('the body', () => loaded.length > 0)
  expect(await storage.getEmail(id)).toMatchObject({ hasFullBody: true, unread: false, isStarred: true })
})

test('IMAP bodies are read on this device, as many as one batch holds, and stay unread', async () => {
  const opened = await openImapSync({ config: { maxFullBodyBatchSize: 2 } })
  const { manager, accountId, query } = opened
  const other = await opened.connectOtherClient()
  const loaded = opened.record('bodiesLoaded')
  await manager.updateFolder(accountId, 'INBOX')
  for (const subject of ['One', 'Two', 'Three']) await other.append('INBOX', plainMessage(subject))

  await manager.updateFolder(accountId, 'INBOX', { bypassThrottle: true })
  await waitFor('the bodies', () => loaded.length > 0)
  // Three messages at a batch size of 2 leave one without a body. All three must still be unread
  // to be counted, so reading a body may not mark it as seen.
  expect(query('SELECT has_full_body FROM emails WHERE unread ORDER BY 1')).toEqual([0, 1, 1])
  expect(opened.storedIds(accountId, 'INBOX')).toHaveLength(3)
  expect(opened.backend.requests.to(BATCH_ROUTE)).toEqual([])

  const known = opened.storedIds(accountId, 'INBOX')
  await other.mailboxOpen('INBOX')
  // Changes the flags of the three old messages only, because "Four" is appended afterwards.
  await other.messageFlagsAdd('1:*', ['\\Seen'])
  await other.append('INBOX', plainMessage('Four'))
  await manager.updateFolder(accountId, 'INBOX', { bypassThrottle: true })
  await waitFor('the body of the new message', () => loaded.length > 1)
  const added = opened.storedIds(accountId, 'INBOX').filter(emailId => !known.includes(emailId))
  // One old message still lacks its body and all three have new flags, yet the second event names
  // just the new message.
  expect(loaded.slice(1)).toMatchObject([{ emailIds: added }])
})

// `batch` answers the batch read and `read` the first single reads in order; later ones succeed.
// With one REFUSED in `read`, three requests therefore yield two messages, while NEEDS_REAUTH
// breaks the loop after the first request.
test.each([
  { name: 'a few ids are read singly', ids: 3, batch: REFUSED, read: [], singles: 3, fetched: 3 },
  {
    name: 'a failed single read is left out',
    ids: 3,
    batch: REFUSED,
    read: [REFUSED],
    singles: 3,
    fetched: 2,
  },
  { name: 'a refused grant ends them', ids: 3, batch: REFUSED, read: [NEEDS_REAUTH], singles: 1, fetched: 0 },
  { name: 'not after a refused grant', ids: 3, batch: NEEDS_REAUTH, read: [], singles: 0, fetched: 0 },
  { name: 'not after a 503', ids: 3, batch: json({}, 503), read: [], singles: 0, fetched: 0 },
  { name: 'not after a rate limit', ids: 3, batch: json({}, 429), read: [], singles: 0, fetched: 0 },
  { name: 'not for many ids', ids: 11, batch: REFUSED, read: [], singles: 0, fetched: 0 },
])('when the batch read fails: $name', async ({ ids, batch, read, singles, fetched }) => {
  const { sync, accountId, backend, gate, deliver } = await openLiveInbox('gmail')
  backend.faults.plan(BATCH_ROUTE, { answer: batch })
  for (const answer of read) backend.faults.plan(READ_ROUTE, { answer })

  expect(await _fetchFullEmails(sync, accountId, deliver(ids))).toHaveLength(fetched)
  expect(backend.requests.to(READ_ROUTE)).toHaveLength(singles)
  // A 503 also prevents single reads, but of these answers only the 429 leaves the account
  // throttled.
  expect(gate.isThrottled(accountId)).toBe(batch.status === 429)
})

test('neither an oversized batch nor the temporary id of a draft reaches the server', async () => {
  const { sync, accountId, backend, deliver } = await openLiveInbox('gmail', {
    config: { maxFullBodyBatchSize: 2 },
  })
  const ids = deliver(3)
  expect(await _fetchFullEmails(sync, accountId, ids)).toEqual([])
  // Temporary ids are dropped before the size is checked, so these three ids count as two and fit
  // the limit.
  await _fetchFullEmails(sync, accountId, [crypto.randomUUID(), ...ids.slice(1)])
  // A single request for both calls shows that the oversized one was given up before anything was
  // sent, not cut down to size.
  expect(backend.requests.to(BATCH_ROUTE).map(request => request.json())).toMatchObject([
    { email_ids: ids.slice(1) },
  ])
})
