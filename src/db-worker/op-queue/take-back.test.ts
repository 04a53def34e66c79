/*
 * Checks how an undo treats a removal, depending on how far it has come. A row that cannot have
 * reached the server is deleted, otherwise a reverse change is queued, and a running row stays
 * with a mark for the worker. The tests insert rows directly, call `undoRemovals` or
 * `cancelUnsentMoves`, and look at both the outcomes and the tables. Restoring cached mail needs a
 * restorer to be attached first, and a failure there must roll back the whole batch.
 */
import { beforeEach, expect, test } from 'vitest'
import type { UndoTarget } from '#shared/types/op-queue.ts'
import { queuedChange } from '#tests/support/open-mail-store.ts'
import { change, type OpenedQueue, openOpQueue } from '#tests/support/queue/open-op-queue.ts'
import { attachUndoRestorer } from './take-back.ts'

let opened: OpenedQueue

beforeEach(() => {
  opened = openOpQueue()
})

/**
 * The default target has a way back, and counts a row that is no longer there as 'missing'. Cases
 * override just what they test.
 */
const target = (opId: string, more: Partial<UndoTarget> = {}): UndoTarget => ({
  opId,
  reverses: [change('not-spam', {}, { undoOf: { opId, createdAt: 1 } })],
  reverseIfMissing: false,
  ...more,
})

const remove = (id: string, more: Parameters<typeof queuedChange>[2] = {}) =>
  opened.insert(
    'op_queue',
    queuedChange('archive', {}, { id, email_id: id, source_folder: 'INBOX', created_at: 1, ...more }),
  )

const maybeApplied = { payload_json: '{"apply":{},"maybeApplied":true}' }

type Values = Parameters<typeof queuedChange>[2]

/**
 * Each case gives a name, the row's fields or null for no row, changes to the target, the expected
 * outcome and the rows left. With `attempt_count: 1`, for instance, the server may have the
 * removal, so the archive row is replaced by a queued 'not-spam'.
 */
const UNDONE: readonly (readonly [string, Values | null, Partial<UndoTarget>, string, readonly string[]])[] =
  [
    ['never sent', {}, {}, 'discarded', []],
    ['refused before anything was sent', { status: 'dead' }, {}, 'discarded', []],
    ['dead after an attempt', { status: 'dead', attempt_count: 1 }, {}, 'reversed', ['not-spam queued -']],
    ['waiting for another attempt', { attempt_count: 1 }, {}, 'reversed', ['not-spam queued -']],
    ['perhaps sent', maybeApplied, {}, 'reversed', ['not-spam queued -']],
    ['perhaps made, with no way back', {}, { isUncertain: true, reverses: null }, 'discarded', []],
    ['confirmed', { status: 'confirmed' }, {}, 'reversed', ['not-spam queued -']],
    ['on its way', { status: 'running' }, {}, 'reversed', ['archive running -', 'not-spam queued -']],
    [
      'sent, with no way back',
      { attempt_count: 1 },
      { reverses: null },
      'not_reversible',
      ['archive queued INBOX'],
    ],
    ['settled long ago', null, {}, 'missing', []],
    [
      'settled, and known to have been sent',
      null,
      { reverseIfMissing: true },
      'reversed',
      ['not-spam queued -'],
    ],
    ['settled, with no way back', null, { reverseIfMissing: true, reverses: null }, 'missing', []],
  ]

test.each(UNDONE)('undoes a removal that is %s', (_, row, more, outcome, left) => {
  if (row) remove('1', row)
  const [undone] = opened.queue.undoRemovals([target('1', more)])
  expect(undone).toMatchObject({ opId: '1', outcome, row: row ? { id: '1' } : null })
  expect(opened.lines('op_type, status, source_folder')).toEqual(left)
})

test('a removal on its way can be undone once', () => {
  remove('1', { status: 'running' })
  // The first undo retires the row, and a retired row is no longer found. The second is therefore
  // 'missing', while the third may write its reverse without a row.
  const targets = [target('1'), target('1'), target('1', { reverseIfMissing: true })]
  const outcomes = opened.queue.undoRemovals(targets).map(({ outcome }) => outcome)
  expect(outcomes).toEqual(['reversed', 'missing', 'reversed'])
  // The retired row must outlive the undo, because the worker still has to settle it.
  expect(opened.values('SELECT payload_json FROM op_queue WHERE id = ?', '1')).toEqual([
    '{"apply":{},"retired":true}',
  ])
})

/**
 * Takes a copy of every table, so that a comparison also shows changes outside the queue.
 */
const everything = () =>
  opened
    .values(`SELECT name FROM sqlite_schema WHERE type = 'table'`)
    .map(table => [table, opened.rows(`SELECT * FROM ${table}`)])

test('an undo puts the mail back in its folder at once, and changes nothing when it fails', () => {
  const ids = ['1', '2', '3']
  for (const id of ids) opened.insert('emails', { id, account_id: 'a', unread: 1 })
  remove('1')
  remove('2', { status: 'running' })
  remove('3', { status: 'confirmed' })
  const targets = ids.map(id =>
    target(id, { restore: { accountId: 'a', folderId: 'INBOX', emailIds: [id] } }),
  )
  const before = everything()
  // '1' is already discarded when '2' asks for the restorer and fails. The rollback must bring '1'
  // back.
  expect(() => opened.queue.undoRemovals(targets)).toThrow('undo restorer not wired')
  expect(everything()).toEqual(before)

  const mail = {
    failsAt: '3',
    restoreForUndo(request: NonNullable<UndoTarget['restore']>) {
      const [emailId = ''] = 'emailIds' in request ? request.emailIds : []
      const { accountId, folderId } = request
      opened.insert('email_folders', {
        email_id: emailId,
        account_id: accountId,
        folder_id: folderId,
        date_ts: 1,
      })
      // Fails after the insert and at the last target, so there is cached mail as well as queue
      // rows to roll back.
      if (emailId === mail.failsAt) throw new Error('The disk is full')
      return [{ emailId, accountId, folderId, unread: 1 }]
    },
  }
  attachUndoRestorer(opened.queue, mail)
  expect(() => opened.queue.undoRemovals(targets)).toThrow('The disk is full')
  expect(everything()).toEqual(before)

  mail.failsAt = ''
  // '1' was cancelled before it was sent, so it calls no restorer and has no `restoreDelta`.
  expect(opened.queue.undoRemovals(targets)).toMatchObject([
    { outcome: 'discarded' },
    { outcome: 'reversed', restoreDelta: [{ emailId: '2', unread: 1 }] },
    { outcome: 'reversed', reverseOps: [{ emailId: 'm' }], restoreDelta: [{ emailId: '3' }] },
  ])
  expect(opened.values('SELECT email_id FROM email_folders')).toEqual(['2', '3'])
})

test.each([
  ['waits', 'queued', ['answer', 'm']],
  ['is on its way', 'running', []],
  // The cache is updated a moment later.
  ['has just been made by the server', 'confirmed', []],
])('a move that %s is undone by a second one, unless it could be cancelled', (_, status, returnedIds) => {
  // Both messages are said to be in TRASH, while the cache below still holds them in Label_1, the
  // folder they should return to.
  const places = ['answer', 'm'].map(emailId => ({ accountId: 'a', emailId, folderId: 'TRASH' }))
  for (const { emailId: email_id } of places) {
    opened.insert('emails', { id: email_id, account_id: 'a', thread_id: 't' })
    opened.insert('email_folders', { email_id, account_id: 'a', folder_id: 'Label_1', date_ts: 1 })
  }
  // Gmail also moves messages in other folders than the one on screen.
  const move = { thread_id: 't', source_folder: 'INBOX', status }
  opened.insert('op_queue', queuedChange('thread-move', { targetFolderId: 'TRASH' }, move))
  // Only the waiting move is deleted, and then both messages count as returned, matched through
  // their conversation. In the other two cases the move stays, so neither is reported although the
  // cache still shows them in Label_1.
  expect(opened.queue.cancelUnsentMoves(places, 'Label_1')).toMatchObject({ returnedIds })
})
