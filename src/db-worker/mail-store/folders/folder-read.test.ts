/*
 * Checks what the unread counts show while changes wait in the queue, and what is left once they
 * are gone. Each test opens a queue and a mail store joined to it, fills the store through `put`,
 * and then compares the answers of several reads.
 */
import { beforeEach, expect, test } from 'vitest'
import { change, type OpenedQueue, openOpQueue } from '#tests/support/queue/open-op-queue.ts'

let opened: OpenedQueue

beforeEach(() => {
  opened = openOpQueue()
  opened.mail.setOpQueueOverlay(opened.queue)
})

/**
 * Each message lands in two folders, so a change meant for INBOX can be checked for its effect on
 * Label. `more` is spread last and may override any field, even the date.
 */
const put = (id: string, dateTs: number, more: object = {}) =>
  opened.mail.setEmail(
    { id, accountId: 'a', threadId: 't', unread: true, date: new Date(dateTs).toISOString(), ...more },
    ['INBOX', 'Label'],
  )

/**
 * Three separate reads of the same number: the folder's counter, the filtered list and the
 * conversation. They must agree at every step.
 */
const shownAsUnread = () => [
  opened.mail.countUnreadInFolder('a', 'INBOX'),
  opened.mail.getEmailsForFolder('a', 'INBOX', { filterUnread: true }).total,
  opened.mail.getThreadCounts('a', ['t']).get('t')?.unreadCount,
]

test('while a folder is being marked as read, its old mail shows as read everywhere, and new mail counts', () => {
  for (const n of [1, 2, 3]) put(`m${n}`, n)
  put('kept', 3)
  // The watermark is the newest date so far, 3. It must be read before m4 arrives, or it would
  // cover m4 as well.
  const apply = {
    folderId: 'INBOX',
    watermarkDateTs: opened.mail.getFolderMaxDateTs('a', 'INBOX') ?? 0,
    clickedAt: 0,
  }
  const { opId } = opened.queue.enqueue(change('mark-folder-read', apply, { emailId: null }))
  put('m4', 4)
  expect(shownAsUnread()).toEqual([1, 1, 1])
  // This change comes after the folder's and wins over it, so `kept` joins m4 as unread although
  // its date, 3, is within the watermark.
  opened.queue.enqueue(change('mark-read', { isRead: false }, { emailId: 'kept' }))
  expect(shownAsUnread()).toEqual([2, 2, 2])

  // m1, m2 and m3 remain. Label has no watermark of its own, so it gives 0 although it holds the
  // same messages.
  expect([
    opened.mail.countFolderReadResidual('a', 'INBOX'),
    opened.mail.countFolderReadResidual('a', 'Label'),
  ]).toEqual([3, 0])
  expect([
    opened.mail.applyFolderReadToCache('a', 'INBOX'),
    opened.mail.applyFolderReadToCache('a', 'INBOX'),
  ]).toEqual([3, 0])
  expect(opened.mail.countFolderReadResidual('a', 'INBOX')).toBe(0)
  expect(opened.mail.opQueueStatuses([opId, 'gone'])).toEqual([{ id: opId, status: 'queued' }])
  // With the queue empty only the stored flags count. Had the three messages not been marked in
  // the cache, 5 would show here.
  opened.store.connection.exec('DELETE FROM op_queue')
  expect(shownAsUnread()).toEqual([2, 2, 2])
  // The marked messages are in Label too, so its remembered count had to be dropped along with
  // that of INBOX.
  expect(opened.mail.calibrateFolderCounters('a', 'Label').drifted).toBe(false)
})

test('computes how waiting changes will affect the unread counts of the server', () => {
  for (const n of [1, 2, 3]) put(`m${n}`, n)
  expect(opened.mail.pendingUnreadDeltaByFolder('a')).toEqual([])
  opened.queue.enqueue(change('mark-read', { isRead: true }, { emailId: 'm1' }))
  // m2 leaves INBOX only, while reading m1 lowers both folders: -2 for INBOX and -1 for Label.
  opened.queue.enqueue(change('archive', {}, { emailId: 'm2', sourceFolder: 'INBOX' }))
  expect(opened.mail.pendingUnreadDeltaByFolder('a')).toEqual([
    { folderId: 'INBOX', delta: -2 },
    { folderId: 'Label', delta: -1 },
  ])
  opened.store.connection.exec(`UPDATE op_queue SET status = 'confirmed'`)
  expect(opened.mail.pendingUnreadDeltaByFolder('a')).toEqual([])
})

test('counts the stored unread mail of a conversation in the folders of all accounts', () => {
  for (const n of [1, 2]) put(`m${n}`, n)
  put('m3', 0, { threadId: null, unread: false, date: 'some day' })
  opened.mail.setEmailFolders('m2', 'b', ['Twin'])
  // Account b holds only m2 of the conversation, so m1 is not added. The empty and the repeated id
  // are dropped. The rows still cover account a, which shares m2.
  const target = { accountId: 'b', emailIds: ['m3', '', 'm3'], threadId: 't' }
  expect(opened.mail.rawUnreadMembership(target)).toEqual({
    emailIds: ['m3', 'm2'],
    rows: [
      { accountId: 'a', folderId: 'INBOX', unread: 1 },
      { accountId: 'a', folderId: 'Label', unread: 1 },
      { accountId: 'b', folderId: 'Twin', unread: 1 },
    ],
  })
  expect(opened.mail.listFoldersWithOldestEmail()).toEqual([
    { accountId: 'a', folderId: 'INBOX', oldestMs: 1 },
    { accountId: 'a', folderId: 'Label', oldestMs: 1 },
    { accountId: 'b', folderId: 'Twin', oldestMs: 2 },
  ])
  // m2 lies exactly on the exclusive end and is left out.
  expect(opened.mail.getFolderEmailIdsBetween('a', 'INBOX', 1, 2)).toEqual(['m1'])
})
