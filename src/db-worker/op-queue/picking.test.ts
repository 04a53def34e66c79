/*
 * Checks which queued changes may go to the server now, in what order, and when the worker has to
 * look again. The tests insert changes with chosen times and states, move the test clock, and
 * compare pickReadyWindow, nextDeadlineAt and findExpiredConfirmed with each other or with a small
 * model. These three have to agree: a deadline that comes too late would leave a change lying, and
 * one that has passed without any work would wake the worker for nothing. The last tests cover
 * damaged payloads, unknown kinds of change, and the use of indexes.
 */
import { beforeEach, expect, test } from 'vitest'
import type { OpType } from '#shared/types/op-kinds.ts'
import { queuedChange } from '#tests/support/open-mail-store.ts'
import { change, type OpenedQueue, openOpQueue } from '#tests/support/queue/open-op-queue.ts'
import { watchStatements } from '../fixtures/watch-statements.ts'
import { createOpQueueStorage } from './op-queue-storage.ts'
import { CONFIRMED_TTL_MS } from './queue-conditions.ts'

let opened: OpenedQueue

beforeEach(() => {
  opened = openOpQueue()
})

/**
 * Unless a test says otherwise, all changes concern the same message and have the same created_at,
 * so the order of insertion decides between them.
 */
const add = (opType: OpType, apply: object, more: Parameters<typeof queuedChange>[2] = {}) =>
  opened.insert('op_queue', queuedChange(opType, apply, { email_id: 'm', created_at: 5, ...more }))

const picked = () => opened.queue.pickReadyWindow('a').map(({ id }) => id)

test('picks the oldest changes that are ready, as many as one call to a provider may have', () => {
  add('star', {}, { id: 'too early', email_id: 'n', created_at: 1, next_retry_at: opened.clock.now + 1 })
  add('star', {}, { id: 'just ready', email_id: 'o', created_at: 2, next_retry_at: opened.clock.now })
  add('star', {}, { id: 'other account', account_id: 'b', created_at: 1 })
  for (const status of ['running', 'confirmed', 'dead']) add('star', {}, { status, created_at: 1 })
  for (let n = 0; n < 20; n++) add('star', {}, { id: `${n}` })
  // 21 changes are ready, but the window ends at 20: the older one and those numbered 0 to 18. A
  // retry time equal to the clock already counts as ready.
  expect(picked()).toEqual(['just ready', ...Array.from({ length: 19 }, (_, n) => `${n}`)])
  expect(opened.queue.pickNext('a')?.id).toBe('just ready')
  // One millisecond earlier, the change called just ready still has to wait, so the next in order
  // is taken.
  expect(opened.queue.pickNext('a', opened.clock.now - 1)?.id).toBe('0')
  expect(opened.queue.pickNext('c')).toBeNull()
})

test('a draft is deleted only after a delayed save, which would bring it back', () => {
  add('draft-upsert', {}, { id: 'save', next_retry_at: opened.clock.now + 1 })
  // The deletion has no waiting time of its own; only the delayed save before it holds it back.
  // Once that save is ready, both fit into one window, with the save first.
  add('delete-soft', {}, { id: 'deletion' })
  add('star', {}, { id: 'star' })
  expect(picked()).toEqual(['star'])
  opened.clock.now += 1
  expect(picked()).toEqual(['save', 'deletion', 'star'])
})

test('a change waits while an earlier one of the same kind and mail is delayed', () => {
  opened.insert('emails', { id: 'answer', account_id: 'a', thread_id: 't' })
  opened.insert('emails', { id: 'archived', account_id: 'a', thread_id: 'u' })
  const next_retry_at = opened.clock.now + 1
  const ofThread = { email_id: null, thread_id: 't' }
  add('star', {}, { email_id: 'starred', next_retry_at })
  add('archive', {}, { email_id: 'archived', next_retry_at })
  add('thread-archive', {}, { ...ofThread, next_retry_at })
  add('star', {}, { id: 'later star', email_id: 'starred' })
  add('move', {}, { id: 'later move', email_id: 'archived' })
  add('thread-move', {}, { id: 'later move of all', ...ofThread })
  // The message belongs to thread t, whose archiving is delayed, so the move of a single member
  // waits for the change of its thread.
  add('move', {}, { id: 'later move of a member', email_id: 'answer' })
  // The reverse case: thread u contains the message whose own archiving is delayed, so the move of
  // the whole thread waits.
  add('thread-move', {}, { id: 'later move with the others', email_id: null, thread_id: 'u' })
  add('star', {}, { id: 'other kind', email_id: 'archived' })
  add('move', {}, { id: 'other mail', email_id: 'starred' })
  expect(picked()).toEqual(['other kind', 'other mail'])
  opened.clock.now += 1
  // The three delayed changes and the seven later ones are all free now.
  expect(picked()).toHaveLength(10)
})

test('a draft is starred and moved only after its first save, which gives it an id on the server', () => {
  const next_retry_at = opened.clock.now + 1
  const payload_json = JSON.stringify({ apply: {}, provisional: true })
  for (const email_id of ['new', 'saved'])
    for (const type of ['star', 'move'] as const) add(type, {}, { id: `${type} ${email_id}`, email_id })
  // The user has edited the draft again.
  add('draft-upsert', {}, { id: 'first save', email_id: 'new', payload_json, next_retry_at })
  // This save lacks the provisional flag, so the star and the move of its message do not wait for
  // it.
  add('draft-upsert', {}, { id: 'later save', email_id: 'saved', next_retry_at })
  expect(picked()).toEqual(['star saved', 'move saved'])
  opened.clock.now += 1
  // Being ready is not enough for the first save: the star and the move of the new draft stay out
  // of the window until that save has left the queue. A deletion, by contrast, may share a window
  // with its save.
  expect(picked()).toEqual(['star saved', 'move saved', 'first save', 'later save'])
  opened.queue.remove('first save')
  expect(picked()).toEqual(['star new', 'move new', 'star saved', 'move saved', 'later save'])
})

test('other changes wait at most ten minutes for their folder to be marked as read', () => {
  for (const folder_id of ['INBOX', 'Work']) {
    const id = `in ${folder_id}`
    opened.insert('emails', { id, account_id: 'a' })
    opened.insert('email_folders', { email_id: id, account_id: 'a', folder_id, date_ts: 1 })
  }
  const { clock, queue } = opened
  const [created_at, minute] = [clock.now, 60_000]
  // Keeps the default created_at, which is earlier than the click on the folder, so this mark goes
  // first and does not wait for the folder.
  add('mark-read', { isRead: false }, { id: 'before', email_id: 'in INBOX' })
  add('mark-folder-read', { folderId: 'INBOX' }, { id: 'all', email_id: null, created_at })
  for (const folder of ['INBOX', 'Work']) {
    const ofThread = { email_id: null, thread_id: folder, source_folder: folder }
    add('mark-read', { isRead: false }, { id: `unread in ${folder}`, email_id: `in ${folder}`, created_at })
    add('thread-move', {}, { id: `from ${folder}`, ...ofThread, created_at })
  }
  opened.insert('emails', { id: 'opened', account_id: 'a' })
  opened.insert('email_folders', { email_id: 'opened', account_id: 'a', folder_id: 'INBOX', date_ts: 1 })
  add('mark-read', { isRead: true }, { id: 'read in INBOX', email_id: 'opened', created_at })
  const others = ['unread in Work', 'from Work']
  // While the folder's change is itself ready, it holds nothing back, and what depends on it
  // follows in the same window.
  expect(picked()).toEqual(['before', 'all', 'unread in INBOX', 'from INBOX', ...others, 'read in INBOX'])
  queue.reschedule('all', clock.now + 15 * minute, 0, 'busy')
  expect(picked()).toEqual(['before', ...others])
  // The folder's own retry is 15 minutes away, but the worker has to wake after 10, when the
  // others stop waiting for it.
  expect(queue.nextDeadlineAt('a')).toBe(clock.now + 10 * minute)
  clock.now += 10 * minute
  // The folder's change would still mark as read what is unread again.
  expect(picked()).toEqual(['before', 'from INBOX', ...others, 'read in INBOX'])
  // What remains is the folder's retry: 15 minutes less the 10 that have passed.
  expect(queue.nextDeadlineAt('a')).toBe(clock.now + 5 * minute)
})

test('the second step of an undo waits until the first one has ended in any way', () => {
  const undoOf = { opId: 'removal', createdAt: 0 }
  const steps = (accountId: string) => ({
    opId: 'gone',
    reverseIfMissing: true,
    reverses: [
      change('not-spam', {}, { accountId, undoOf }),
      change('archive', {}, { accountId, undoOf: { ...undoOf, after: true } }),
    ],
  })
  // The outcomes come in the order of the requests, so the first belongs to account b.
  const [others, ids] = opened.queue
    .undoRemovals([steps('b'), steps('a')])
    .map(outcome => (outcome.outcome === 'reversed' ? outcome.reverseOps.map(({ opId }) => opId) : []))
  const [first = '', second = ''] = ids ?? []
  // All steps were queued at the same moment, so created_at cannot be what puts the second one
  // after the first.
  expect(new Set(opened.values('SELECT created_at FROM op_queue')).size).toBe(1)
  expect(picked()).toEqual([first])
  opened.queue.markRunning(first)
  expect(picked()).toEqual([])
  // A failed attempt does not end the first step. While it waits for its retry, the second must
  // not overtake it.
  opened.queue.reschedule(first, opened.clock.now + 1, 1, 'busy')
  expect(picked()).toEqual([])
  const settle = {
    confirmed: () => opened.queue.markConfirmed(first),
    dead: () => opened.queue.markDead(first, 'refused'),
    gone: () => opened.queue.remove(first),
  }
  for (const finish of Object.values(settle)) {
    // The savepoint gives each of the three endings the same starting state, with the first step
    // running. Rolling back and releasing it afterwards leaves nothing behind for the next ending.
    opened.store.connection.exec(
      `SAVEPOINT before; UPDATE op_queue SET status = 'running' WHERE id = '${first}'`,
    )
    finish()
    expect(picked()).toEqual([second])
    opened.store.connection.exec('ROLLBACK TO before; RELEASE before')
  }
  // Nothing that happened to the steps of account a has moved those of account b: its first step
  // is still the only one offered.
  expect(opened.queue.pickReadyWindow('b').map(({ id }) => id)).toEqual(others?.slice(0, 1))
})

test('the next deadline is the end of a wait or of a cover, and may have passed', () => {
  const deadline = () => opened.queue.nextDeadlineAt('a')
  add('star', {})
  add('star', {}, { status: 'dead', next_retry_at: 1 })
  add('star', {}, { account_id: 'b', next_retry_at: 1 })
  // A change that is ready needs no wake-up, and neither dead changes nor those of another account
  // count.
  expect(deadline()).toBeNull()
  add('star', {}, { next_retry_at: opened.clock.now + 600_000 })
  // Its own wait is over, but not that of the change before it.
  add('star', {}, { next_retry_at: 1 })
  // The last star was due long ago, but it waits behind an earlier one of the same kind and mail,
  // so the deadline is the end of that earlier wait.
  expect(deadline()).toBe(opened.clock.now + 600_000)
  add('star', {}, { status: 'confirmed', confirmed_at: opened.clock.now })
  expect(deadline()).toBe(opened.clock.now + CONFIRMED_TTL_MS)
  // Without a time of confirmation the change counts as expired already, which puts the deadline
  // in the past.
  add('star', {}, { status: 'confirmed' })
  expect(deadline()).toBeLessThan(opened.clock.now)
})

test('setting the clock back, a little or by hours, makes no wait longer or shorter', () => {
  const { clock, queue } = opened
  const [minute, hour] = [60_000, 3_600_000]
  // Makes the first call for this file while the queue is still empty, so that the waits below are
  // not treated as left over from an earlier process, whose waits are cut short.
  expect(picked()).toEqual([])
  // The time that a clock set back would show. clock.now goes on counting the time that has really
  // passed, and the two drift apart by setBackMs.
  const now = () => clock.now - clock.setBackMs
  const wait = (opId: string, waitMs: number) => {
    add('star', {}, { id: opId, email_id: opId, status: 'running' })
    queue.reschedule(opId, now() + waitMs, 1, 'busy')
  }
  add('star', {}, { id: 'confirmed', status: 'confirmed', confirmed_at: now() })
  wait('ten minutes', 10 * minute)
  wait('five hours', 5 * hour)
  clock.now += 4 * minute
  clock.setBackMs = 5 * minute
  wait('six minutes', 6 * minute)
  clock.setBackMs += 3 * hour
  expect(queue.findExpiredConfirmed()).toEqual([])
  // Four minutes have passed since the confirmation, and it is kept for five, so one minute is
  // left although the shown time has jumped back by more than three hours.
  expect(queue.nextDeadlineAt('a')).toBe(now() + minute)
  clock.now += minute
  expect(queue.findExpiredConfirmed().map(({ id }) => id)).toEqual(['confirmed'])
  queue.remove('confirmed')
  // Ends one millisecond before the tenth minute. Both shorter waits end there: ten minutes from
  // the start, and six minutes from the fourth.
  clock.now += 5 * minute - 1
  expect(picked()).toEqual([])
  clock.now += 1
  expect(picked()).toEqual(['ten minutes', 'six minutes'])
  clock.now = 1_000_000_000 + 5 * hour
  expect(picked()).toEqual(['ten minutes', 'five hours', 'six minutes'])
})

test('changes of an earlier process wait no longer than usual, whatever the clock says', () => {
  const { clock, queue } = opened
  const later = clock.now + 3_600_000
  add('send', {}, { id: 'held', next_retry_at: later })
  add('star', {}, { id: 'failed', attempt_count: 1, next_retry_at: later, last_error: 'busy' })
  add('star', {}, { id: 'confirmed', account_id: 'b', status: 'confirmed', confirmed_at: later })
  // The retry times lie an hour ahead, but the earliest deadline is 30 seconds away, because waits
  // found from an earlier process are limited.
  expect(queue.nextDeadlineAt('a')).toBe(clock.now + 30_000)
  // The confirmation lies in the future, so its time is counted from now instead of from the
  // stored value.
  expect(queue.nextDeadlineAt('b')).toBe(clock.now + CONFIRMED_TTL_MS)
  clock.now += 15 * 60_000
  expect(picked()).toEqual(['held', 'failed'])
})

/** Returns the same random numbers in each run. */
const createDice = () => {
  let seed = 1
  return (sides: number): number => {
    // The modulus is prime, so a seed that starts at 1 cannot become 0 and get stuck. The product
    // stays far below 2^53 and is therefore exact. The first draw gives 48271, so dice(2) returns
    // 1.
    seed = (seed * 48_271) % 2_147_483_647
    return seed % sides
  }
}

test('for any queue, the worker is woken exactly when a confirmed change may be removed', () => {
  const dice = createDice()
  const { connection } = opened.store
  const { now } = opened.clock
  for (const id of ['m0', 'm1', 'm2']) opened.insert('emails', { id, account_id: 'a' })
  let kept = 0
  for (let round = 0; round < 1000; round++) {
    // Every round works in a transaction that is rolled back at its end, so rounds do not see each
    // other's rows.
    connection.exec('BEGIN')
    const places = ['m0', 'm1', 'm2'].flatMap(email => {
      const place = { email, folder: `F${dice(2)}`, date: dice(4) }
      opened.insert('email_folders', {
        email_id: email,
        account_id: 'a',
        folder_id: place.folder,
        date_ts: place.date,
      })
      return place
    })
    const statuses = ['queued', 'running', 'confirmed', 'dead']
    const folderReads = Array.from({ length: dice(3) }, () => {
      const read = {
        account: dice(4) ? 'a' : 'b',
        folder: `F${dice(2)}`,
        upTo: dice(4),
        status: statuses[dice(4)] ?? '',
      }
      add(
        'mark-folder-read',
        { folderId: read.folder, watermarkDateTs: read.upTo },
        {
          email_id: null,
          account_id: read.account,
          status: read.status,
          confirmed_at: now,
        },
      )
      return read
    })
    const expected = Array.from({ length: 1 + dice(3) }, (_, n) => {
      // An age of 0 means confirmed exactly as long ago as confirmed changes are kept, which is
      // already expired. An age of 1 is one millisecond short of that.
      const [email, isRead, age] = [`m${dice(3)}`, dice(3) === 0, dice(2)]
      add(
        'mark-read',
        { isRead },
        {
          id: `${n}`,
          email_id: email,
          status: 'confirmed',
          confirmed_at: now - CONFIRMED_TTL_MS + age,
        },
      )
      // The model of a cover, written without SQL: a folder read of the same account that is not
      // dead, for a folder where the message has a place dated at or before the watermark.
      const isCovered = folderReads.some(
        read =>
          read.account === 'a' &&
          read.status !== 'dead' &&
          places.some(
            place => place.email === email && place.folder === read.folder && place.date <= read.upTo,
          ),
      )
      // Counts the marks that are old enough to go and stay only because of a cover. The check
      // after the loop proves that the dice have produced this case often.
      if (age === 0 && !isRead && isCovered) kept++
      return age === 0 && (isRead || !isCovered) ? [`${n}`] : []
    }).flat()
    const found = opened.queue.findExpiredConfirmed(now, 'a').map(({ id }) => id)
    expect(found).toEqual(expected)
    expect(opened.queue.findExpiredConfirmed(now)).toHaveLength(found.length)
    // Null means that there is nothing to wait for, which the comparison treats as a deadline that
    // is never reached.
    expect((opened.queue.nextDeadlineAt('a') ?? Number.POSITIVE_INFINITY) <= now).toBe(found.length > 0)
    connection.exec('ROLLBACK')
  }
  expect(kept).toBeGreaterThan(100)
})

test('a change with a damaged payload is picked, settled and removed like any other', () => {
  for (const [index, status] of ['queued', 'running', 'confirmed', 'dead'].entries()) {
    for (const opType of ['mark-read', 'star', 'archive', 'send', 'mark-folder-read'] as const) {
      add(
        opType,
        {},
        { id: `${opType} ${status}`, status, payload_json: ['{"apply":', '', 'null', '[1'][index] ?? '' },
      )
    }
  }
  const { queue } = opened
  expect(picked()).toHaveLength(5)
  // Confirmed changes without a time of confirmation count as confirmed at 0, so their deadline is
  // just the time for which they are kept.
  expect(queue.nextDeadlineAt('a')).toBe(CONFIRMED_TTL_MS)
  expect(queue.findExpiredConfirmed()).toHaveLength(5)
  expect(queue.listActiveFolderReadOps('a')).toEqual([])
  // An empty overlay instead of null: marks were found for the message, but none could be read.
  expect(queue.computeMetadataOverlay('m', 'a')).toEqual({})
  expect(queue.releaseHeldSends() + queue.releaseHeldRemovals()).toBe(0)
  expect(queue.rescheduleByIds(queue.markRunningByIds(picked()), null, 1, 'timeout', true)).toBe(5)
  // The picked changes are queued again by now, so the five are those that were inserted as
  // running. An interrupted send is reported separately.
  expect(queue.recoverRunning()).toMatchObject({ total: 5, interruptedSends: [{ id: 'send running' }] })
  const [reversed] = queue.undoRemovals([
    { opId: 'archive queued', reverseIfMissing: false, reverses: [change('not-spam', {}, { emailId: 'n' })] },
  ])
  expect(reversed?.outcome).toBe('reversed')
  expect(queue.enqueue(change('star', { isStarred: true })).mergedCount).toBe(2)
  for (const { id } of queue.listOutbox()) expect(queue.remove(id)).toBe(true)
})

test('changes queued by a later version wait for it, and block nothing', () => {
  // Lets rows into the table whose op_type its check constraint would refuse.
  opened.store.connection.exec('PRAGMA ignore_check_constraints = 1')
  for (const status of ['queued', 'confirmed', 'dead']) {
    opened.insert('op_queue', queuedChange('of a later version', {}, { status }))
    add('star', {}, { id: status, status })
  }
  const { queue } = opened
  expect(picked()).toEqual(['queued'])
  expect(queue.findExpiredConfirmed()).toMatchObject([{ id: 'confirmed' }])
  // Only the three stars are listed; the rows of an unknown type are not shown, counted, picked or
  // expired, yet all six remain in the table.
  expect(queue.listOutbox()).toHaveLength(3)
  expect(queue.countByStatus()).toMatchObject({ queued: 1, dead: 1 })
  expect(opened.values('SELECT count(*) FROM op_queue')).toEqual([6])
})

test('finds its rows by an index, however much mail and however many changes there are', () => {
  const statements: string[] = []
  // The first call for a file reads all waits, and no later one does.
  opened.queue.pickNext('a')
  const queue = createOpQueueStorage(watchStatements(opened.store, statements))
  const page = Array.from({ length: 50 }, (_, n) => `m${n}`)
  queue.computeMetadataOverlayBatch(page, 'a')
  // A page of 50 messages must cost one statement, not one for each message.
  expect(statements).toHaveLength(1)
  add('mark-folder-read', { folderId: 'INBOX', watermarkDateTs: 1 }, { email_id: null })
  queue.pickReadyWindow('a')
  queue.nextDeadlineAt('a')
  queue.findExpiredConfirmed(0, 'a')
  queue.listFolderMaskedEmailIds('a', page)
  queue.listGroupOwnedEmailIds('a', page)
  queue.threadHasGroupMember('a', 't')
  queue.listActiveFolderReadOps('a')
  queue.countByStatus('a')
  queue.enqueue(change('archive', {}))
  queue.markRunningByIds(page)
  queue.removeAllForEmail('m', 'a')
  const steps = statements.flatMap(sql =>
    opened.rows(`EXPLAIN QUERY PLAN ${sql}`).map(({ detail }) => String(detail)),
  )
  // A SCAN step reads a whole table or index, so its cost would grow with the mailbox or the
  // queue.
  expect(steps.filter(step => /^SCAN (live|op_queue|held|member|e\b)/.test(step))).toEqual([])
  // Proves that the check above had something to look at: without recorded statements it would
  // pass as well.
  expect(
    steps.filter(step => /^SEARCH (live|op_queue) .*USING .*INDEX idx_opq/.test(step)).length,
  ).toBeGreaterThan(10)
})
