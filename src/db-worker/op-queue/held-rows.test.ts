/*
 * Checks the operations that act on changes still waiting in op_queue: releasing them early,
 * rewriting a waiting message after its draft was saved, and calling a message back. Every test
 * gets a newly opened queue, inserts rows straight into the table with the status, retry time and
 * payload it needs, calls the queue and reads the table again. That way, states such as a running
 * send or a damaged payload need no earlier calls.
 */
import { beforeEach, expect, test } from 'vitest'
import type { OpType } from '#shared/types/op-kinds.ts'
import { queuedChange } from '#tests/support/open-mail-store.ts'
import { type OpenedQueue, openOpQueue } from '#tests/support/queue/open-op-queue.ts'

let opened: OpenedQueue

beforeEach(() => {
  opened = openOpQueue()
})

const add = (id: string, opType: OpType, more: Parameters<typeof queuedChange>[2] = {}) =>
  opened.insert('op_queue', queuedChange(opType, {}, { id, ...more }))

test('releases held removals, what waits behind them, and all messages before the application closes', () => {
  const { queue, clock } = opened
  // One past the clock is enough to count as held, because a release asks for next_retry_at > now.
  // A change due exactly now would not be counted.
  const held = { next_retry_at: clock.now + 1 }
  add('send', 'send', held)
  add('failed send', 'send', { ...held, attempt_count: 2 })
  add('running send', 'send', { ...held, status: 'running' })
  const removals = ['archive', 'delete-soft', 'move', 'thread-archive', 'thread-trash'] as const
  for (const opType of [...removals, 'mark-folder-read'] as const) {
    add(opType, opType, held)
    add(`failed ${opType}`, opType, { ...held, attempt_count: 1 })
  }
  add('star', 'star', held)
  // 2 stands for both queued sends, failed or not; the running one is left out by its status. 6 is
  // the five removals and the folder read without attempts. Their failed twins and the star keep
  // waiting.
  expect([queue.releaseHeldSends(), queue.releaseHeldRemovals()]).toEqual([2, 6])
  expect([queue.releaseHeldSends(), queue.releaseHeldRemovals()]).toEqual([0, 0])
  expect(opened.values('SELECT id FROM op_queue WHERE next_retry_at IS NULL')).toEqual([
    'send',
    'failed send',
    ...removals,
    'mark-folder-read',
  ])
})

test("releases only an account's own changes before it is removed", () => {
  const { queue, clock } = opened
  for (const account_id of ['a', 'b']) {
    const held = { account_id, next_retry_at: clock.now + 1 }
    add(`send of ${account_id}`, 'send', held)
    add(`archive of ${account_id}`, 'archive', held)
  }
  expect([queue.releaseHeldSends('b'), queue.releaseHeldRemovals('b')]).toEqual([1, 1])
  expect(opened.lines('id', 'next_retry_at IS NULL')).toEqual(['send of b', 'archive of b'])
})

test('a waiting message remembers its draft, and forgets a revision that the server has refused', () => {
  const { queue } = opened
  const composeData = { subject: 'Hello', draftId: 'd1', draftRevision: 'r1' }
  const message = () => JSON.parse(queue.getById('1')?.payloadJson ?? '').apply.composeData
  add('1', 'send', {
    payload_json: JSON.stringify({ apply: { composeData }, accountEmail: 'ada@post.example' }),
  })
  // A key that is present with null or undefined becomes undefined, which JSON.stringify leaves
  // out, so draftRevision goes. draftId is not in the patch and stays.
  expect(
    queue.stampSendRevision('1', { emailId: 'm2', draftRevision: null, originalMessageId: undefined }),
  ).toBe(true)
  expect(message()).toEqual({ subject: 'Hello', draftId: 'd1', emailId: 'm2' })
  expect(queue.attachOpEmailId('1', 'm3')).toBe(true)
  expect(message()).toEqual({ subject: 'Hello', draftId: 'd1', emailId: 'm3' })
  expect(queue.getById('1')?.emailId).toBe('m3')
})

test('only a message can get a draft', () => {
  const { queue } = opened
  add('draft', 'draft-upsert', { payload_json: '{"apply":{"composeData":{}}}' })
  add('empty', 'send')
  add('damaged', 'send', { payload_json: '{"apply":' })
  const ids = ['draft', 'gone', 'empty', 'damaged']
  // A stamp needs a send whose payload has composeData, so all four fail. Attaching an id needs
  // just the send, and replaces unreadable JSON by an empty apply.
  expect(ids.map(id => queue.stampSendRevision(id, { draftId: 'd' }))).toEqual([false, false, false, false])
  expect(ids.map(id => queue.attachOpEmailId(id, 'm'))).toEqual([false, false, true, true])
  expect(opened.lines('id, email_id, payload_json')).toEqual([
    'draft - {"apply":{"composeData":{}}}',
    'empty m {"apply":{}}',
    'damaged m {"apply":{}}',
  ])
})

test('a message can be called back until it is being sent', () => {
  const { queue } = opened
  add('1', 'send', { next_retry_at: opened.clock.now + 1 })
  add('2', 'send', { status: 'running' })
  add('3', 'star')
  expect(queue.discardQueuedSend('1')).toMatchObject({ id: '1', opType: 'send', payloadJson: '{"apply":{}}' })
  // By now 1 is deleted, 2 is running and 3 is not a send.
  expect(['1', '2', '3'].map(id => queue.discardQueuedSend(id))).toEqual([null, null, null])
  expect(opened.lines('id')).toEqual(['2', '3'])
})
