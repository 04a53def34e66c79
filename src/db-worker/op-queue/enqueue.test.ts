/*
 * Checks what remains in the queue when changes meet: which waiting rows a new one replaces, what
 * it inherits from them, and when both must stay. The table of folds runs its actions on a fresh
 * queue and compares the rows as short texts. The tests after it look at payloads, undo steps, a
 * clock that was set back, rejected input and the starred list. Times come from a clock that the
 * tests move by hand, starting at 1,000,000,000 ms.
 */
import { beforeEach, expect, test } from 'vitest'
import type { EnqueueInput } from '#shared/types/op-queue.ts'
import { composeData } from '#tests/support/compose-data.ts'
import { queuedChange } from '#tests/support/open-mail-store.ts'
import { change, type OpenedQueue, openOpQueue } from '#tests/support/queue/open-op-queue.ts'

let opened: OpenedQueue

beforeEach(() => {
  opened = openOpQueue()
})

const read = change('mark-read', { isRead: true })
const archive = change('archive', {}, { sourceFolder: 'INBOX' })
const spam = change('mark-spam', {}, { sourceFolder: 'WORK' })
/**
 * With emailId null the row stores the threadId; for a single message that column stays empty.
 */
const ofConversation = { emailId: null, threadId: 't', sourceFolder: 'INBOX' }
const inFolder = (folderId: string) =>
  change('mark-folder-read', { folderId, watermarkDateTs: 1, clickedAt: 1 }, { emailId: null })
/**
 * The createdAt of the removal decides whether an undo replaces waiting rows. In the table below,
 * spam is queued at second 1 and the undo looks from 1.5 on, finds nothing newer and replaces it.
 * The archive of second 3 is newer than the 2.5 of the next undo, so both stay.
 */
const undo = (createdAt: number, after?: boolean) => ({ undoOf: { opId: 'removal', createdAt, after } })

const later = (...inputs: readonly EnqueueInput[]) => {
  for (const input of inputs) {
    // Gives each change its own second. Replaced rows are sorted by created_at, and an undo
    // compares it with the time of the removal.
    opened.clock.now += 1000
    opened.queue.enqueue(input)
  }
}

/** Type, status, folder, attempts, and seconds until the next one. */
const waiting = () =>
  opened.lines(`op_type, status, source_folder, attempt_count, (next_retry_at - 1000000000) / 1000`)

const FOLDS: readonly (readonly [string, () => void, readonly string[]])[] = [
  ['the newest move of a message counts', () => later(archive, spam), ['mark-spam queued WORK 0 -']],
  [
    'a spam report that is taken back never leaves',
    () => later(change('report-phishing', {}, { sourceFolder: 'INBOX' }), change('not-spam', {})),
    ['not-spam queued - 0 -'],
  ],
  [
    'clicking again during a wait ends it no sooner',
    () => {
      // Each reschedule adds one attempt, and the second sets the wait to second 1 + 29 = 30. The
      // new click asks for second 1 + 5 = 6, but the later time and the higher count win, which
      // gives "2 30".
      later(archive)
      for (const { id } of opened.queue.listOutbox()) {
        opened.queue.reschedule(id, opened.clock.now, 1, 'busy')
        opened.queue.reschedule(id, opened.clock.now + 29_000, 1, 'busy')
      }
      later(change('archive', {}, { sourceFolder: 'INBOX', initialNextRetryAt: opened.clock.now + 5000 }))
    },
    ['archive queued INBOX 2 30'],
  ],
  [
    'what is on its way stays',
    () => {
      later(archive)
      // Only queued rows can be replaced. A running one may already have reached the server, so
      // the spam report is added beside it.
      opened.queue.markRunningByIds(opened.queue.listOutbox().map(({ id }) => id))
      later(spam)
    },
    ['archive running INBOX 0 -', 'mark-spam queued WORK 0 -'],
  ],
  [
    'actions on a conversation follow one another',
    () =>
      later(
        change('thread-archive', { threadId: 't' }, ofConversation),
        change('thread-trash', { threadId: 't' }, ofConversation),
      ),
    ['thread-archive queued INBOX 0 -', 'thread-trash queued INBOX 0 -'],
  ],
  [
    'two messages without a draft are two messages',
    () =>
      later(
        change('send', { composeData: composeData() }, { emailId: null }),
        change('send', { composeData: composeData() }, { emailId: null }),
      ),
    ['send queued - 0 -', 'send queued - 0 -'],
  ],
  [
    'two folders are both marked as read',
    () => later(inFolder('A'), inFolder('B')),
    ['mark-folder-read queued - 0 -', 'mark-folder-read queued - 0 -'],
  ],
  [
    'an undo leaves alone what the user did since, and replaces what was there before',
    () =>
      later(
        spam,
        change('not-spam', {}, undo(1_000_001_500)),
        archive,
        change('not-spam', {}, undo(1_000_002_500)),
      ),
    ['archive queued INBOX 0 -', 'not-spam queued - 0 -'],
  ],
  [
    'a draft that has no id yet is saved once',
    () => {
      // The query compares with IS, so null matches null and the second save finds the first.
      // Sends without an id stay apart because a send does not replace waiting sends.
      const save = change('draft-upsert', { composeData: composeData() }, { emailId: null })
      later(save, save)
    },
    ['draft-upsert queued - 0 -'],
  ],
  [
    'other messages, accounts and kinds of change are not touched',
    () =>
      later(
        read,
        change('star', { isStarred: true }),
        { ...read, accountId: 'b' },
        { ...read, emailId: 'M' },
        { ...read, emailId: '%' },
        read,
      ),
    [
      'star queued - 0 -',
      'mark-read queued - 0 -',
      'mark-read queued - 0 -',
      'mark-read queued - 0 -',
      'mark-read queued - 0 -',
    ],
  ],
]

test.each(FOLDS)('%s', (_, act, expected) => {
  act()
  expect(waiting()).toEqual(expected)
})

test('a merged change keeps its earlier attempts, but has only the new data', () => {
  const first = opened.queue.enqueue(
    change(
      'draft-upsert',
      { composeData: composeData({ subject: 'Old' }) },
      { provisional: true, silentSuccess: true },
    ),
  )
  opened.queue.markRunning(first.opId)
  // The last argument records that the server may have applied the change in spite of the timeout.
  // That mark has to survive the merge.
  opened.queue.reschedule(first.opId, null, 1, 'timeout', true)
  const second = opened.queue.enqueue(
    change(
      'draft-upsert',
      { composeData: composeData({ subject: 'New' }) },
      { accountEmail: 'ada@post.example' },
    ),
  )
  expect(second).toMatchObject({ mergedCount: 1, cancelOut: false })
  expect(opened.queue.getById(first.opId)).toBeNull()
  // Attempts, last error, provisional and maybeApplied come from the first save. The subject and
  // accountEmail come from the second, and silentSuccess is not inherited. The payload is compared
  // as text, so the order of its keys counts.
  expect(opened.queue.getById(second.opId)).toEqual({
    id: second.opId,
    emailId: 'm',
    accountId: 'a',
    opType: 'draft-upsert',
    payloadJson: `{"apply":{"composeData":${JSON.stringify(composeData({ subject: 'New' }))}},"accountEmail":"ada@post.example","provisional":true,"maybeApplied":true}`,
    status: 'queued',
    attemptCount: 1,
    lastError: 'timeout',
    lastErrorCode: null,
    createdAt: opened.clock.now,
    nextRetryAt: null,
  })
})

test('a removal that completes a to-do still does so when another one replaces it', () => {
  later(change('archive', {}, { sourceFolder: 'INBOX', todoId: 'invoice' }), spam)
  expect(opened.lines(`op_type, payload_json ->> 'todoId'`)).toEqual(['mark-spam invoice'])
})

test('keeps both steps of an undo, even if the clock was set back since the removal', () => {
  // The removal seems to lie a minute in the future. Searching from that time would miss the first
  // step, and the archive would replace it; the search therefore starts at the earlier of the two
  // times.
  const removedAt = opened.clock.now + 60_000
  opened.queue.undoRemovals([
    {
      opId: 'removal',
      reverseIfMissing: true,
      reverses: [change('not-spam', {}, undo(removedAt)), change('archive', {}, undo(removedAt, true))],
    },
  ])
  expect(opened.lines('op_type, payload_json')).toEqual([
    'not-spam {"apply":{},"undoOf":"removal"}',
    'archive {"apply":{},"undoOf":"removal","undoAfter":true}',
  ])
})

test.each([false, true])(
  'a click replaces one made before the clock was set back, restart: %s',
  isRestarted => {
    const { clock, queue } = opened
    // Without a restart, the queue has been used before the row appears; with one, its first use
    // in this test comes after the clock was set back.
    if (!isRestarted) queue.pickNext('a')
    const row = queuedChange('mark-read', { isRead: true }, { id: 'earlier', created_at: clock.now })
    opened.insert('op_queue', { ...row, email_id: 'm', status: 'running' })
    clock.setBackMs = 3_600_000
    queue.enqueue(change('mark-read', { isRead: false }))
    // The newer click must win although the clock now shows an hour less than the created_at of
    // the row before it.
    expect(queue.computeMetadataOverlay('m', 'a')).toEqual({ unread: 1 })
    queue.reschedule('earlier', null, 0, 'the line broke')
    // The older change must also go out first, or it would overwrite the newer one on the server.
    expect(queue.pickNext('a')?.id).toBe('earlier')
  },
)

test('a change to what the server has already cancels the waiting one', () => {
  later(read)
  // The new value equals serverCurrent, so the waiting row is deleted and none is inserted; the
  // empty opId says so.
  const unread = change('mark-read', { isRead: false }, { serverCurrent: { isRead: false } })
  expect(opened.queue.enqueue(unread)).toEqual({ opId: '', mergedCount: 1, cancelOut: true })
  expect(waiting()).toEqual([])
})

test('an unknown kind of change writes and replaces nothing', () => {
  later(read)
  // Every plain object inherits 'constructor', so a simple lookup in MERGE_GROUPS would find
  // something. Only own keys count.
  for (const opType of ['paint', 'constructor']) {
    expect(() => opened.queue.enqueue({ ...read, opType } as unknown as EnqueueInput)).toThrow(opType)
  }
  expect(() => opened.queue.enqueue({ ...read, accountId: undefined } as unknown as EnqueueInput)).toThrow()
  // The object becomes NaN in Math.max, after the waiting row has been deleted. That the row is
  // still there at the end shows that the deletion was rolled back.
  expect(() =>
    opened.queue.enqueue({ ...read, initialAttemptCount: {} } as unknown as EnqueueInput),
  ).toThrow()
  expect(waiting()).toEqual(['mark-read queued - 0 -'])
})

test('starred Gmail mail shows among the starred before the server has heard of it', () => {
  const accountId = 'gmail-ada@mail.test'
  const date = new Date().toISOString()
  opened.mail.setEmails(
    ['INBOX', 'TRASH'].map(id => ({ email: { id, accountId, date, platform: 'gmail' }, folders: [id] })),
  )
  const star = (isStarred: boolean) =>
    ['INBOX', 'TRASH'].map(emailId => change('star', { isStarred }, { accountId, emailId }))
  const starredIds = () => opened.mail.getEmailsForFolder(accountId, 'STARRED').emails.map(({ id }) => id)
  later(...star(true))
  // The starred mail in the trash is left out of the list.
  expect(starredIds()).toEqual(['INBOX'])
  later(...star(false))
  expect(starredIds()).toEqual([])
  const [refused, dropped] = [1, 2].map(() => {
    const { opId } = opened.queue.enqueue(star(true)[0] as ReturnType<typeof change>)
    expect(starredIds()).toEqual(['INBOX'])
    // A running row is not replaced, so the second round leaves two stars for the same message.
    opened.queue.markRunning(opId)
    return opId
  })
  // The other star is still running and keeps the message in the list; only when that one is dead
  // as well does it disappear.
  opened.queue.remove(`${dropped}`)
  expect(starredIds()).toEqual(['INBOX'])
  opened.queue.markDead(`${refused}`, 'refused')
  expect(starredIds()).toEqual([])
  opened.queue.resetDead(`${refused}`)
  expect(starredIds()).toEqual(['INBOX'])
  // After the reset the star waits again. Seen from 25 hours later it has expired, and the message
  // leaves the list.
  opened.queue.expireStaleQueued(opened.clock.now + 25 * 3_600_000)
  expect(starredIds()).toEqual([])
})
