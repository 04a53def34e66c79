/*
 * Checks how a saved draft is waited for, described and referred to, with a hand-driven queue and
 * a mail stub in place of the real bridge. One helper starts the wait and lets a test send id
 * changes, sync states and queue entries to it. The other runs the upload for a stored row and an
 * editor state that differ as the test asks. The waiting tests also count listeners, because each
 * wait must unsubscribe however it ends.
 */
import { expect, test } from 'vitest'
import type { DraftRewire } from '#shared/types/compose.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { DraftSyncState, OutboxEntry } from '#shared/types/op-queue.ts'
import {
  localSendCheckDraftReference,
  type QueuedDraftWait,
  savedSendCheckDraftReference,
  waitForQueuedSendCheckDraft,
} from './saved-draft-reference.ts'

const [accountId, fromAccount] = ['imap-me@x.test', 'me@x.test']
const { signal } = new AbortController()

/** A draft in the queue. Its events come as soon as somebody listens. */
const openQueue = (given: Partial<QueuedDraftWait> = {}) => {
  const rewired = new Set<(rewire: DraftRewire) => void>()
  const synced = new Set<(state: DraftSyncState) => void>()
  // Returns the function that unsubscribes, as the wait calls it for each subscription when it
  // ends.
  const listen =
    <Listener>(listeners: Set<Listener>) =>
    (listener: Listener) => {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    }
  let identity = { messageId: 'a', draftId: null as string | null }
  let outbox: readonly Partial<OutboxEntry>[] = []
  const wait: QueuedDraftWait = {
    bridge: {
      onDraftIdRewired: listen(rewired),
      onDraftSyncState: listen(synced),
      // Reads the variable at each call, so entries set after the wait has begun are seen at the
      // next poll.
      opsListOutbox: async () => outbox as readonly OutboxEntry[],
    },
    accountId,
    fromAccount,
    signal,
    validate: () => {},
    save: async () => {},
    reference: async saved => saved,
    identity: () => identity,
    replaceIdentity: next => {
      identity = next
    },
    ...given,
  }
  // The wait subscribes before its first await, so a test can send events right after openQueue
  // returns. They are all recorded before the first read.
  return {
    result: waitForQueuedSendCheckDraft(wait),
    rewire: (oldId: string, newId: string, owner = accountId) => {
      for (const tell of rewired) tell({ accountId: owner, oldId, newId, draftId: `d-${newId}` })
    },
    report: (emailId: string, state: DraftSyncState['state']) => {
      for (const tell of synced) tell({ accountId, emailId, state })
    },
    queue: (entries: readonly Partial<OutboxEntry>[]) => {
      outbox = entries
    },
    listeners: () => rewired.size + synced.size,
    identity: () => identity,
  }
}

test('a draft is handed over under its last id, once nothing waits in the queue to change it', async () => {
  const queue = openQueue()
  const upsert = { accountId, emailId: 'c', opType: 'draft-upsert', status: 'queued' } as const
  queue.queue([upsert])
  queue.rewire('a', 'other', 'imap-else@x.test')
  // The ids are followed from a over b to c before the sync state is looked up, so only the state
  // of c decides.
  queue.rewire('a', 'b')
  queue.rewire('b', 'c')
  queue.report('c', 'saved')
  // Longer than the poll interval of 200 ms, so the wait has time to look at the queue again. The
  // draft is already reported as saved, and only the queued upsert holds it back.
  const early = await Promise.race([queue.result, new Promise(resolve => setTimeout(resolve, 300, 'waits'))])
  expect(early).toBe('waits')
  // A dead entry is neither queued nor running, so it will not change the draft any more and the
  // next poll succeeds.
  queue.queue([{ ...upsert, status: 'dead' }])
  const reference = { messageId: 'c', draftId: 'd-c' }
  expect(await queue.result).toEqual({ fromAccount, ...reference })
  // The editor's identity has moved on to the last id as well, and both subscriptions are gone.
  expect([queue.identity(), queue.listeners()]).toEqual([reference, 0])
})

test.for<[string, (queue: ReturnType<typeof openQueue>) => void]>([
  ['Draft sync failed', queue => queue.report('a', 'failed')],
  [
    'Draft identity rewrite cycle',
    queue => {
      // Following a leads to b and back to a, which was already passed. Without that check the
      // search for the last id would never end.
      queue.rewire('a', 'b')
      queue.rewire('b', 'a')
    },
  ],
])('%s', async ([message, act]) => {
  const queue = openQueue()
  act(queue)
  await expect(queue.result).rejects.toThrow(message)
  expect(queue.listeners()).toBe(0)
})

test('an aborted wait ends at once, also while a save hangs', async () => {
  const leaving = new AbortController()
  // The save never settles, so the polling loop with its own abort check is never reached. Only
  // the race against the signal can end this wait.
  const queue = openQueue({ signal: leaving.signal, save: () => new Promise(() => undefined) })
  leaving.abort(new Error('left'))
  await expect(queue.result).rejects.toThrow('left')
  expect(queue.listeners()).toBe(0)
})

const saved = {
  id: 'imap:1',
  accountId,
  isDraft: true,
  from: 'Me <ME@x.test>',
  to: ['ben@x.test'],
  subject: 'Plan',
  htmlBody: '<p>Yes</p>',
  attachments: [{ id: '1', filename: 'a.txt', mimeType: 'text/plain', size: 1, isInlineFromApi: false }],
} as unknown as EmailRow
const expected = { to: ['ben@x.test'], subject: 'Plan', body: '<p>Yes</p>' }
const reference = { fromAccount, messageId: 'imap:1', draftId: null }

const describe = (stored: Partial<EmailRow> | null, shown: Partial<typeof expected> = {}) => {
  let uploaded = ''
  const mail = {
    readEmail: async () => {
      // A failed read is treated like a missing draft, so the caller sees "unavailable" and not
      // this error.
      if (!stored) throw new Error('cache-miss')
      return { ...saved, ...stored }
    },
    uploadAgentFile: async ({ fileBytes }: Readonly<{ fileBytes: Uint8Array | ArrayBuffer }>) => {
      uploaded = new TextDecoder().decode(fileBytes)
      return { fileWrapperUrl: 'https://files.test/1' }
    },
  }
  const result = localSendCheckDraftReference(mail, accountId, reference, { ...expected, ...shown }, signal)
  // A function, because the upload is only filled in once the result has resolved.
  return { result, readUpload: () => JSON.parse(uploaded) as unknown }
}

test('a draft that only this device has is described in a file, without the bytes of its attachments', async () => {
  const { result, readUpload } = describe({})
  expect(await result).toMatchObject({
    ...reference,
    localFile: { ext: 'json', privateStorageUrl: 'https://files.test/1' },
  })
  expect(readUpload()).toMatchObject({
    source: 'saved-local-imap-draft',
    localMessageId: 'imap:1',
    body: '<p>Yes</p>',
    contentType: 'html',
    attachments: [{ filename: 'a.txt', mimeType: 'text/plain', size: 1, isInline: false }],
  })

  // In turn: no stored row, a row with another id, one that is no draft, and one of another
  // account.
  for (const stored of [null, { id: 'else' }, { isDraft: false }, { accountId: 'imap-else@x.test' }])
    await expect(describe(stored).result).rejects.toThrow('unavailable')
  for (const shown of [{ body: '<p>No</p>' }, { subject: 'Else' }, { to: [] }, { fromAddress: 'di@x.test' }])
    await expect(describe({}, shown).result).rejects.toThrow('does not match')
})

test('a draft that no server has seen cannot be referred to', () => {
  const temporaryId = '39e0aca0-c0af-462b-b5e6-ddc76859246e'
  expect(savedSendCheckDraftReference(fromAccount, temporaryId, null)).toBeNull()
  // An empty draft id becomes null, while the message id alone is enough for a reference.
  expect(savedSendCheckDraftReference(fromAccount, 'm1', '')).toEqual({
    fromAccount,
    messageId: 'm1',
    draftId: null,
  })
})
