/*
 * Fills op_queue with rows in the states a crash can leave, calls recoverRunning and compares what
 * remains. The first test recovers one queue three times: with "skip", in the default mode, and
 * when nothing is running any more. The second has no running rows, so only the cleanup of
 * confirmed changes shows. The expected lists follow the order of insertion.
 */
import { expect, test } from 'vitest'
import type { OpType } from '#shared/types/op-kinds.ts'
import { MERGE_GROUPS } from '#shared/types/op-kinds.ts'
import { queuedChange } from '#tests/support/open-mail-store.ts'
import { openOpQueue } from '#tests/support/queue/open-op-queue.ts'

/**
 * Payload of a retired removal. Recovery deletes such a row if another one names it in undoOf;
 * otherwise it drops the mark and restores source_folder.
 */
const RETIRED = '{"apply":{},"sourceFolder":"INBOX","retired":true}'

test('after a crash everything is sent once more except messages, which the user decides about', () => {
  const opened = openOpQueue()
  const { queue } = opened
  // The retry time of 5 shows what recovery has touched: queued again, a row prints a dash there,
  // while the dead one keeps its 5.
  const add = (id: string, opType: OpType, more: Parameters<typeof queuedChange>[2] = {}) =>
    opened.insert('op_queue', queuedChange(opType, {}, { id, status: 'running', next_retry_at: 5, ...more }))
  const opTypes = Object.keys(MERGE_GROUPS) as readonly OpType[]
  for (const opType of opTypes) add(opType, opType)
  add('group reply', 'send', {
    attempt_count: 1,
    payload_json: '{"apply":{"composeData":{"deliveryMode":"outlook_group_reply"}}}',
  })
  add('failed before', 'star', { last_error: 'busy', attempt_count: 2 })
  add('reversed', 'archive', { payload_json: RETIRED })
  // The lookup of undoOf ignores the status, so even this dead row gets 'reversed' deleted.
  add('reverse', 'not-spam', { status: 'dead', payload_json: '{"apply":{},"undoOf":"reversed"}' })
  add('removed again', 'archive', { payload_json: RETIRED })
  // Gmail's archive does not remove the label in which the user has seen the mail.
  const fromLabel = RETIRED.replace('INBOX', 'Label_1')
  add('removed from a label', 'archive', { payload_json: fromLabel, account_id: 'gmail-a' })
  const columns = 'id, status, attempt_count, next_retry_at, source_folder, last_error'

  const again = opTypes
    .filter(opType => opType !== 'send')
    .map(id => `${id} queued 1 - - recovered-from-crash`)
  const settled = [
    'failed before queued 3 - - busy',
    'reverse dead 0 5 - -',
    'removed again queued 1 - INBOX recovered-from-crash',
    'removed from a label queued 1 - INBOX recovered-from-crash',
  ]
  const [skipped, quarantined] = [queue.recoverRunning('skip'), opened.lines(columns, `op_type <> 'send'`)]
  // Rows are counted before any is deleted: 15 kinds other than send, 'failed before' and three
  // retired archives, 'reversed' among them, make 19.
  expect(skipped).toMatchObject({ total: 19, byOpType: { archive: 4, star: 2 }, interruptedSends: [] })
  expect(quarantined).toEqual([...again, ...settled])
  expect(opened.values(`SELECT payload_json FROM op_queue WHERE id = 'removed again'`)).toEqual([
    '{"apply":{},"sourceFolder":"INBOX"}',
  ])
  expect(opened.lines('id, status', `op_type = 'send'`)).toEqual(['send running', 'group reply running'])

  // The sends are read before they are given up, so they are reported as running although their
  // rows are dead afterwards.
  expect(queue.recoverRunning()).toMatchObject({
    total: 2,
    byOpType: { send: 2 },
    interruptedSends: [{ id: 'send', status: 'running' }, { id: 'group reply' }],
  })
  expect(opened.lines('id, status, attempt_count, last_error_code, last_error', `op_type = 'send'`)).toEqual([
    'send dead 1 send_outcome_unknown Delivery may have completed. Check Sent before trying again.',
    'group reply dead 2 group_reply_outcome_unknown Group reply outcome is unknown; check the conversation before retrying.',
  ])
  expect(opened.logLines.at(-1)).toBe('[OpQueue] Crash recovery rehydrated rows count:2 by_op_type:send=2')
  expect(queue.recoverRunning()).toEqual({ total: 0, byOpType: {}, interruptedSends: [] })
})

test('after a crash only the last confirmed change of each kind covers a message', () => {
  const opened = openOpQueue()
  opened.insert('emails', { id: 'm', account_id: 'a', thread_id: 't' })
  const add = (id: string, opType: OpType, more: Parameters<typeof queuedChange>[2]) =>
    opened.insert('op_queue', queuedChange(opType, {}, { id, status: 'confirmed', email_id: 'm', ...more }))
  const ofThread = { email_id: null, thread_id: 't', source_folder: 'INBOX' }
  add('archived', 'archive', { source_folder: 'INBOX' })
  add('conversation archived', 'thread-archive', ofThread)
  add('star', 'star', { source_folder: null })
  add('other message', 'archive', { email_id: 'n', source_folder: 'INBOX' })
  add('waiting', 'archive', { status: 'queued', source_folder: 'INBOX' })
  // Overrules both archives, even that of the conversation. The star is of another kind, 'other
  // message' concerns n, and 'waiting' is not confirmed.
  add('moved back', 'move', { source_folder: 'archive' })
  opened.queue.recoverRunning()
  expect(opened.lines('id')).toEqual(['star', 'other message', 'waiting', 'moved back'])

  // The reverse holds too: a change of conversation t overrules the single move of m, which the
  // emails row places in t.
  add('conversation moved', 'thread-move', ofThread)
  opened.queue.recoverRunning()
  expect(opened.lines('id')).toEqual(['star', 'other message', 'waiting', 'conversation moved'])
})
