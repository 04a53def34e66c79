/*
 * Exercises the status moves of queued changes: claiming, confirming, failing, requeueing,
 * retrying, expiring and removing. Each test gets a newly opened queue and puts rows straight into
 * op_queue in the status it needs. It then calls queue methods in an order that a worker and a
 * user could produce, and compares the returned ids or counts with the rows that are left. Many
 * cases turn on a status that has changed before a call arrives, which must then leave the row
 * alone.
 */
import { beforeEach, expect, test } from 'vitest'
import type { OpType } from '#shared/types/op-kinds.ts'
import { isMaybeApplied } from '#shared/types/op-queue.ts'
import { queuedChange } from '#tests/support/open-mail-store.ts'
import { type OpenedQueue, openOpQueue } from '#tests/support/queue/open-op-queue.ts'

let opened: OpenedQueue

beforeEach(() => {
  opened = openOpQueue()
})

/**
 * Writes the row directly, so a test can begin in any status. Fields in `more` win over the
 * defaults: `{ email_id: null }` replaces 'm'.
 */
const add = (id: string, opType: OpType, more: Parameters<typeof queuedChange>[2] = {}) =>
  opened.insert('op_queue', queuedChange(opType, {}, { id, email_id: 'm', ...more }))

/**
 * Builds the row that an undo leaves while the worker still waits for an answer: running, with the
 * retired mark.
 */
const addRetired = (id: string) =>
  add(id, 'archive', { status: 'running', payload_json: '{"apply":{},"retired":true}' })

/**
 * Puts each item first in turn and orders the rest: `[a, b]` gives `[a, b]` and `[b, a]`. Equal
 * items count separately, so the five actions below give 120 orders.
 */
const ordersOf = <Item>(items: readonly Item[]): readonly (readonly Item[])[] =>
  items.length < 2
    ? [items]
    : items.flatMap((item, index) => ordersOf(items.toSpliced(index, 1)).map(rest => [item, ...rest]))

test('between the pick and the claim a change is either sent or undone, never both', () => {
  const { queue } = opened
  // Claims and returns only rows that are still queued, so the second claim in an order reports
  // nothing as sent.
  const claim = () => ({ sent: queue.markRunningByIds(['archive', 'send']) })
  // Without a reverse, an undo that comes after the claim ends as 'not_reversible' and leaves the
  // row. Only 'discarded' means that the change was taken back.
  const undo = () => ({
    takenBack: queue
      .undoRemovals([{ opId: 'archive', reverses: null, reverseIfMissing: false }])
      .flatMap(({ outcome, opId }) => (outcome === 'discarded' ? [opId] : [])),
  })
  const discard = () => ({ takenBack: queue.discardQueuedSend('send') ? ['send'] : [] })
  // Compares the ids before and after, because the removal itself returns just a count.
  const purge = () => {
    const before = opened.values('SELECT id FROM op_queue').map(String)
    queue.removeAllForEmail('m', 'a')
    const after = new Set(opened.values('SELECT id FROM op_queue'))
    return { takenBack: before.filter(id => !after.has(id)) }
  }
  for (const order of ordersOf<() => { sent?: readonly string[]; takenBack?: readonly string[] }>([
    claim,
    claim,
    undo,
    discard,
    purge,
  ])) {
    add('archive', 'archive')
    add('send', 'send')
    // Picking leaves both rows queued, and the orders play out in the gap before the claim.
    expect(queue.pickReadyWindow('a')).toHaveLength(2)
    const results = order.map(act => act())
    // Each id must turn up exactly once. Twice would mean sent and undone, or claimed by two
    // workers; not at all would mean a lost change.
    expect(results.flatMap(({ sent = [], takenBack = [] }) => [...sent, ...takenBack]).sort()).toEqual([
      'archive',
      'send',
    ])
    opened.store.connection.exec('DELETE FROM op_queue')
  }
})

test('a batch waits again, except for changes that were settled or undone meanwhile', () => {
  const { queue } = opened
  for (const id of ['1', '2', '3']) add(id, 'star')
  expect(queue.markRunningByIds(['3', 'gone', '1', '2'])).toEqual(['3', '1', '2'])
  addRetired('4')
  queue.markConfirmed('2')
  // Counts '1' and '3', which are still running. '2' is confirmed and fails the status condition,
  // and the retired '4' is deleted before the update.
  expect(queue.rescheduleByIds(['1', '2', '3', '4'], 77, 0, 'offline')).toBe(2)
  queue.markRunning('3')
  // An attempt delta other than zero adds just one, so 5 raises the count from 0 to 1.
  queue.reschedule('3', null, 5, 'busy', true)
  expect(opened.lines(`id, status, attempt_count, next_retry_at, last_error, payload_json`)).toEqual([
    '1 queued 0 77 offline {"apply":{}}',
    `2 confirmed 0 - - {"apply":{}}`,
    '3 queued 1 - busy {"apply":{},"maybeApplied":true}',
  ])
})

test('a change that was undone on its way ends with its answer, whatever that is', () => {
  const { queue } = opened
  for (const settle of [
    () => queue.markConfirmed('1'),
    () => queue.markDead('1', 'account_disconnected'),
    () => queue.reschedule('1', null, 1, 'busy'),
  ]) {
    // The same id can be inserted in each round only because settling a retired change deletes its
    // row.
    addRetired('1')
    settle()
    expect(queue.getById('1')).toBeNull()
  }
})

test('an answer that comes after the change was settled otherwise changes nothing', () => {
  const { queue } = opened
  add('1', 'star')
  add('2', 'send', { status: 'dead', last_error: 'refused' })
  queue.markConfirmed('1')
  queue.markDead('1', 'gone')
  queue.markConfirmed('2')
  // '1' was never claimed, so neither answer applied to it. It is queued and not dead, so there is
  // nothing to retry.
  expect(queue.resetDead('1')).toBe(false)
  expect(opened.lines('id, status, last_error')).toEqual(['1 queued -', '2 dead refused'])
})

test('a reported message remembers the folder to which the server has moved it', () => {
  const { queue } = opened
  for (const [id, opType] of [
    ['1', 'report-phishing'],
    ['2', 'report-phishing'],
    ['3', 'mark-spam'],
  ] as const) {
    add(id, opType, { status: 'running' })
    // The folder is stored only for a phishing report that comes with one: '2' has none, and '3'
    // is of another type.
    queue.markConfirmed(id, id === '2' ? undefined : 'JUNK')
  }
  expect(opened.lines('status, confirmed_at, payload_json')).toEqual([
    `confirmed ${opened.clock.now} {"apply":{},"destinationFolderId":"JUNK"}`,
    `confirmed ${opened.clock.now} {"apply":{}}`,
    `confirmed ${opened.clock.now} {"apply":{}}`,
  ])
})

test('a failed change starts anew when the user tries again', () => {
  const { queue } = opened
  add('1', 'send', { status: 'running', attempt_count: 3, next_retry_at: 5 })
  queue.markDead('1', 'Not your address', 'unauthorized_from_identity')
  expect(queue.getById('1')).toMatchObject({ status: 'dead', lastErrorCode: 'unauthorized_from_identity' })
  expect(queue.resetDead('1')).toBe(true)
  expect(queue.getById('1')).toMatchObject({
    status: 'queued',
    attemptCount: 0,
    nextRetryAt: null,
    lastError: null,
    lastErrorCode: null,
  })
})

// The first two failures are recognised by their error text, the next four by their code. The
// others leave open whether the server took the message, so a retry marks it.
test.each([
  ['no attempt within a day', 'timeout-no-network', null, false],
  ['busy at each attempt', 'retry-exhausted', null, false],
  ['refused for its sender', 'Not your address', 'unauthorized_from_identity', false],
  ['refused for its password', 'SMTP rejected the send before DATA', 'needs_reauth', false],
  ['refused by the mail server', 'The mail server has refused the message', 'provider_rejected', false],
  ['a file is gone', 'Reattach the file', 'attachment_unavailable', false],
  ['failed while the server had it', 'HTTP 502', 'http_5xx', true],
  ['draft gone', 'gone', null, true],
  ['cut off', 'account_disconnected', null, true],
])('a message that is tried again is marked as possibly sent: %s', (_name, error, code, mayHaveLeft) => {
  const { queue } = opened
  for (const id of ['1', 'answer lost']) {
    add(id, 'send', { status: 'running' })
    // This send loses an answer before it fails. The mark is set here and must outlast the later
    // failure and retry, even when the last error alone would prove the message unsent.
    if (id !== '1') queue.reschedule(id, null, 0, 'timeout', true)
    queue.markRunning(id)
    queue.markDead(id, error, code)
    queue.resetDead(id)
  }
  expect(queue.listOutbox().map(isMaybeApplied)).toEqual([mayHaveLeft, true])
})

test('a change fails after waiting a day, and of the failed ones the newest 200 and all messages stay', () => {
  const { queue } = opened
  // The limit itself still counts as fresh: a change expires only when it is older, here by one
  // millisecond.
  const limit = opened.clock.now - 24 * 60 * 60_000
  add('fresh', 'star', { created_at: limit })
  add('old', 'star', { created_at: limit - 1 })
  add('failed', 'send', { created_at: 0, last_error: 'busy', next_retry_at: limit * 2 })
  expect(queue.expireStaleQueued()).toBe(2)
  expect(opened.lines('id, status, last_error')).toEqual([
    'failed dead busy',
    'old dead timeout-no-network',
    'fresh queued -',
  ])
  expect(queue.evictExcessDead()).toBe(0)
  // With 'old' this makes 204 failed stars, four above the cap. '0' to '3' go, because 'old' has a
  // far later creation time. The cap spans both accounts, and the send 'failed' is not counted,
  // which leaves 201 dead rows.
  for (let n = 0; n < 203; n++)
    add(`${n}`, 'star', { status: 'dead', account_id: n % 2 ? 'a' : 'b', created_at: n })
  expect(queue.evictExcessDead()).toBe(4)
  expect(queue.evictExcessDead()).toBe(0)
  expect(opened.logLines.filter(line => line.includes('[OpQueue]'))).toEqual([
    '[OpQueue] Dead-row cap evicted count:4 cap:200',
  ])
  expect(['failed', '3', '4'].map(id => queue.getById(id)?.id)).toEqual(['failed', undefined, '4'])
  expect([queue.countByStatus(), queue.countByStatus('c')]).toEqual([
    { queued: 1, running: 0, confirmed: 0, dead: 201 },
    { queued: 0, running: 0, confirmed: 0, dead: 0 },
  ])
})

test('a change that is tried again has another day, and an automatic read mark keeps waiting', () => {
  const { queue, clock } = opened
  add('message', 'send', { created_at: 0 })
  add('opened', 'mark-read', {
    created_at: 0,
    payload_json: '{"apply":{"isRead":true},"silentFailure":true}',
  })
  // The calls run from left to right. The retry records its own time, so the second expiry spares
  // the message although it was created at 0.
  expect([queue.expireStaleQueued(), queue.resetDead('message'), queue.expireStaleQueued()]).toEqual([
    1,
    true,
    0,
  ])
  clock.now += 24 * 60 * 60_000 + 1
  expect(queue.expireStaleQueued()).toBe(1)
  expect(opened.lines('id, status')).toEqual(['message dead', 'opened queued'])
})

test('deleting a message on the server removes its changes, but not what the user is sending', () => {
  const { queue } = opened
  const fill = () => {
    add('send', 'send')
    add('save', 'draft-upsert')
    add('failed save', 'draft-upsert', { status: 'dead' })
    add('star', 'star')
    add('archive', 'archive', { status: 'running' })
    add('other', 'star', { email_id: '_' })
    add('conversation', 'thread-trash', { email_id: null })
  }
  fill()
  // Removes 'star' and 'failed save': a listed type protects a waiting change, not one that has
  // failed. The running archive stays, since its answer is still to come.
  expect(queue.removeAllForEmail('m', 'a', ['send', 'draft-upsert'])).toBe(2)
  expect(opened.lines('id')).toEqual(['send', 'save', 'archive', 'other', 'conversation'])
  expect(queue.removeAllForEmail('m')).toBe(2)
  expect(opened.lines('id')).toEqual(['archive', 'other', 'conversation'])
  // Both strings must be compared as plain values; as a pattern or as SQL they would match other
  // rows.
  expect(queue.removeAllForEmail('%') + queue.removeAllForEmail(`' OR 1 --`, 'a')).toBe(0)
  expect(queue.removeQueuedByOpType('_', 'a', 'archive')).toBe(0)
  expect(queue.removeQueuedByOpType('_', 'a', 'star')).toBe(1)
})

test('removing an account keeps its unsent messages and the outcomes that are still open', () => {
  for (const status of ['queued', 'running', 'confirmed', 'dead']) {
    for (const opType of ['send', 'star'] as const) add(`${opType} ${status}`, opType, { status })
  }
  add('other', 'star', { account_id: 'b' })
  expect(opened.queue.quarantineAccountForDisconnect('a')).toBe(4)
  // The queued send turns dead so that the user can still find it, while the queued star and both
  // confirmed rows go. Running rows keep their status until their answers arrive.
  expect(opened.lines('id, status, last_error')).toEqual([
    'send queued dead account_disconnected',
    'send running running -',
    'star running running -',
    'send dead dead account_disconnected',
    'star dead dead -',
    'other queued -',
  ])
})

test('accepts lists of any length, and ids with any character', () => {
  const odd = [`it's`, '"', '%', '_', '\\', '', '../']
  for (const id of odd) add(id, 'star', { email_id: id })
  // One bound variable per id would exceed SQLite's default limit of 32766. The existing ids come
  // last, so the claim must find them behind 40,000 unknown ones.
  const ids = [...Array.from({ length: 40_000 }, (_, n) => `gone${n}`), ...odd]
  const { queue } = opened
  expect(queue.getByIds(ids)).toHaveLength(odd.length)
  expect(queue.computeMetadataOverlayBatch(ids, 'a').size).toBe(odd.length)
  expect([queue.listFolderMaskedEmailIds('a', ids), queue.listGroupOwnedEmailIds('a', ids)]).toEqual([[], []])
  expect(queue.markRunningByIds(ids)).toEqual(odd)
  expect(queue.rescheduleByIds(ids, null, 0, null)).toBe(odd.length)
  expect(queue.markRunningByIds([])).toEqual([])
})
