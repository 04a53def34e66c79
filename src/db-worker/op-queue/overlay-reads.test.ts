/*
 * Checks what the queue reports about messages while changes to them are waiting: their shown
 * marks, the folders being marked as read, and which mail belongs to group mailboxes. The tests
 * put changes into op_queue and messages with their folder places into the mail tables, then call
 * the read operations. Nearly all the cases differ in one detail from a row that counts, such as
 * the status, the account or a date, so the expected lists show where each condition ends.
 */
import { beforeEach, expect, test } from 'vitest'
import type { OpType } from '#shared/types/op-kinds.ts'
import { queuedChange } from '#tests/support/open-mail-store.ts'
import { type OpenedQueue, openOpQueue } from '#tests/support/queue/open-op-queue.ts'

let opened: OpenedQueue

beforeEach(() => {
  opened = openOpQueue()
})

const add = (opType: OpType, apply: object, more: Parameters<typeof queuedChange>[2] = {}) =>
  opened.insert('op_queue', queuedChange(opType, apply, more))

const addMessage = (id: string, thread_id: string, places: Readonly<Record<string, number>>) => {
  opened.insert('emails', { id, account_id: 'a', thread_id, unread: 1 })
  for (const [folder_id, date_ts] of Object.entries(places)) {
    opened.insert('email_folders', { email_id: id, account_id: 'a', folder_id, date_ts })
  }
}

test('a message shows the newest change of each kind', () => {
  add('star', { isStarred: true }, { email_id: 'starred' })
  add('star', { isStarred: false }, { email_id: 'plain', status: 'running' })
  add('mark-read', { isRead: true }, { email_id: 'both', status: 'confirmed' })
  add('star', { isStarred: true }, { email_id: 'both' })
  add('mark-read', { isRead: false }, { email_id: 'both' })
  add('mark-read', {}, { email_id: 'unclear' })
  add('mark-read', { isRead: true }, { email_id: 'dead', status: 'dead' })
  add('mark-read', { isRead: true }, { email_id: 'foreign', account_id: 'b' })
  add('archive', {}, { email_id: 'archived' })
  const page = ['starred', 'plain', 'both', 'unclear', 'dead', 'foreign', 'archived', 'x']
  // Messages without an active mark have no entry at all: dead, foreign and archived are left out
  // like the unknown x. For both, the later mark as unread wins over the confirmed one, while the
  // star from between them is kept. A mark without isRead counts as unread.
  expect(Object.fromEntries(opened.queue.computeMetadataOverlayBatch(page, 'a'))).toEqual({
    starred: { is_starred: 1 },
    plain: { is_starred: 0 },
    both: { unread: 1, is_starred: 1 },
    unclear: { unread: 1 },
  })
  expect(opened.queue.computeMetadataOverlay('both', 'a')).toEqual({ unread: 1, is_starred: 1 })
  expect(opened.queue.computeMetadataOverlay('dead', 'a')).toBeNull()
})

test('marking a folder as read covers its mail up to the click, except what the user has marked', () => {
  const { queue } = opened
  addMessage('old', 't', { INBOX: 100, WORK: 100 })
  addMessage('new', 't', { INBOX: 101 })
  addMessage('elsewhere', 't', { WORK: 1 })
  addMessage('marked', 't', { INBOX: 1 })
  const masked = () => queue.listFolderMaskedEmailIds('a', ['old', 'new', 'old', 'elsewhere', 'marked'])
  expect(masked()).toEqual([])
  add(
    'mark-folder-read',
    { folderId: 'INBOX', watermarkDateTs: 100, clickedAt: 7 },
    { id: 'read', status: 'confirmed' },
  )
  // This mark was confirmed long ago, but it may not expire while the folder read covers the
  // message. Without it, the message would show as read again.
  add('mark-read', { isRead: false }, { email_id: 'marked', status: 'confirmed', confirmed_at: 1 })
  // old is listed once, although it was asked for twice. new is dated 101, just past the watermark
  // of 100.
  expect(masked()).toEqual(['old'])
  expect(queue.findExpiredConfirmed().map(({ id }) => id)).toEqual(['read'])
  // With the folder read gone, nothing is masked, and the mark of the user is free to expire.
  queue.remove('read')
  expect(masked()).toEqual([])
  expect(queue.findExpiredConfirmed()).toMatchObject([{ emailId: 'marked' }])
})

test('lists the folders that are being marked as read, the latest first', () => {
  add('mark-folder-read', { folderId: 'A', watermarkDateTs: 1, clickedAt: 2 })
  // A clickedAt of the wrong type costs only that value: the folder is still listed, with null. A
  // wrong folderId or watermark drops the whole entry.
  add('mark-folder-read', { folderId: 'B', watermarkDateTs: 3, clickedAt: '4' }, { status: 'running' })
  add('mark-folder-read', { folderId: 'C' })
  add('mark-folder-read', { folderId: 5, watermarkDateTs: 1 })
  add('mark-folder-read', { folderId: 'D', watermarkDateTs: 1 }, { status: 'dead' })
  expect(opened.queue.listActiveFolderReadOps('a')).toEqual([
    { folderId: 'B', watermarkDateTs: 3, clickedAt: null },
    { folderId: 'A', watermarkDateTs: 1, clickedAt: 2 },
  ])
})

test('recognises posts of group mailboxes by their folder', () => {
  const { queue } = opened
  addMessage('post', 'group talk', { 'group-1': 1, 'group-2': 1, INBOX: 1 })
  addMessage('reply', 'group talk', { INBOX: 1 })
  // None of these ids begins with the exact prefix: one differs in case, one in the separator, and
  // one has it further in.
  addMessage('mail', 'talk', { 'Group-1': 1, group_1: 1, 'my group-1': 1 })
  expect(queue.listGroupOwnedEmailIds('a', ['mail', 'post', 'post', 'reply', 'gone'])).toEqual(['post'])
  expect(queue.listGroupOwnedEmailIds('b', ['post'])).toEqual([])
  // One post in a group folder is enough for its whole thread, even though the reply is only in
  // INBOX.
  const threads = ['group talk', 'talk', '', 'gone'].map(thread => queue.threadHasGroupMember('a', thread))
  expect(threads).toEqual([true, false, false, false])
})
