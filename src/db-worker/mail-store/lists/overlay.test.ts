/*
 * Lays the waiting changes of the queue over stored mail and checks what the reads then show. Each
 * test starts with a fresh store that holds one unread message, m1, of conversation t1, in INBOX
 * and WORK. The tests write rows into op_queue and read back in two ways: through SQL expressions
 * inside a SELECT, and through functions that correct finished rows. Both ways have to agree on
 * what is unread and starred. The later tests use the same rows for undo, server counts and
 * folder-wide marks.
 */
import { beforeEach, expect, test } from 'vitest'
import type { EmailRow } from '#shared/types/email.ts'
import type { OpType } from '#shared/types/op-kinds.ts'
import { type OpenedStore, openStore, queuedChange } from '#tests/support/open-mail-store.ts'
import { rowToEmail } from '../core/email-record.ts'
import { _applyOverlayBatch, _applyOverlaySingle, type MetadataOverlay } from '../core/overlay-rows.ts'
import {
  bClassFolderOverlay,
  flaggedOverlayExpr,
  flaggedRawExpr,
  flaggedViewSql,
  overlayAffectedIdsSubquery,
  threadDeleteOverlay,
  unreadOverlayExpr,
} from '../core/overlay-sql.ts'
import {
  _dedupeAggregateRows,
  FOLDER_READ_COVERED_SQL,
  FOLDER_READ_WATERMARK_SQL,
  PENDING_UNREAD_DELTA_SQL,
} from '../core/query-conditions.ts'
import { _withRestorePins } from '../folders/folder-membership.ts'

let opened: OpenedStore

/**
 * The keys of `places` are folder ids and the values are the date_ts of the message in that
 * folder. An empty object stores a message that is in no folder.
 */
const insertMessage = (id: string, thread_id: string | null, places: Readonly<Record<string, number>>) => {
  opened.insert('emails', { id, account_id: 'a', thread_id, date: '2026-01-01T00:00:00.000Z', unread: 1 })
  for (const [folder_id, date_ts] of Object.entries(places)) {
    opened.insert('email_folders', { email_id: id, account_id: 'a', folder_id, date_ts })
  }
}

/**
 * Writes the row directly, so that a test can choose any status, account or broken payload through
 * `more`.
 */
const wait = (op_type: OpType, apply: object, more: Parameters<typeof queuedChange>[2] = {}) =>
  opened.insert('op_queue', queuedChange(op_type, apply, more))

beforeEach(() => {
  opened = openStore()
  insertMessage('m1', 't1', { INBOX: 100, WORK: 100 })
})

/**
 * Columns that tie the unread expression to one folder membership. With them, a mark on the whole
 * folder can be compared with the date_ts of the message there.
 */
const inFolder = { folderId: 'ef.folder_id', dateTs: 'ef.date_ts' }

/** What the lists show of the message in its inbox. */
const shown = (id = 'm1') => {
  const [row] = opened.rows(
    `SELECT ${bClassFolderOverlay('e.id', 'ef.folder_id', 'ef.account_id')} AS folder,
      ${threadDeleteOverlay('e.id', 'e.account_id')} AS thread,
      ${unreadOverlayExpr('e.id', 'ef.account_id', 'e.unread', inFolder)} AS unread,
      ${flaggedOverlayExpr('e.id', 'ef.account_id', flaggedRawExpr('e'))} AS starred,
      ${flaggedViewSql(0, 0, 'ef.account_id')} AS inStarred
    FROM email_folders ef JOIN emails e ON e.id = ef.email_id WHERE ef.folder_id = 'INBOX' AND e.id = ?`,
    id,
  )
  // Keeps the names of the columns that are 1, in the order of the SELECT, so expected strings
  // must follow that order. An untouched m1 gives 'folder thread unread'. After an archive,
  // `folder` is no longer 1 and 'thread unread' remains. A message without a row in INBOX gives an
  // empty string.
  return Object.entries(row ?? {})
    .filter(([, value]) => value === 1)
    .map(([name]) => name)
    .join(' ')
}

/** The queue's part in reads, in its simplest form. */
const overlayOf = (emailId: string): MetadataOverlay =>
  Object.assign(
    {},
    ...opened
      .rows(
        `SELECT op_type, payload_json FROM op_queue WHERE email_id = ? AND status <> 'dead' ORDER BY created_at`,
        emailId,
      )
      .map(({ op_type, payload_json }) => {
        // Rows come oldest first and are merged by Object.assign, so a later change of the same
        // field replaces an earlier one.
        const { apply } = JSON.parse(String(payload_json))
        // The payload says read and the column says unread, so the value has to be turned round.
        if (op_type === 'mark-read') return { unread: apply.isRead ? 0 : 1 }
        return op_type === 'star' ? { is_starred: apply.isStarred ? 1 : 0 } : {}
      }),
  )

/**
 * Reads the row without any waiting change, which is the input that the row functions expect.
 */
const finishedRow = (): EmailRow => {
  const [row] = opened.rows(`SELECT * FROM emails WHERE id = 'm1'`)
  return rowToEmail(row as Parameters<typeof rowToEmail>[0])
}

/**
 * A change names either one message or a whole conversation, and the folder that the mail leaves.
 */
const ofMessage = { email_id: 'm1', source_folder: 'INBOX' }
const ofThread = { thread_id: 't1', source_folder: 'INBOX' }

/**
 * Each entry has the type, the `apply` part of the payload, further columns of the queue row, and
 * what `shown` gives while the change counts. Moving mail away only removes 'folder', whereas
 * deleting it removes 'thread' too. The folder mark has watermark 100, equal to the date_ts of m1,
 * so it also checks that the limit itself is covered.
 */
const EFFECTS: readonly (readonly [OpType, object, object, string])[] = [
  ['mark-read', { isRead: true }, { email_id: 'm1' }, 'folder thread'],
  ['star', { isStarred: true }, { email_id: 'm1' }, 'folder thread unread starred inStarred'],
  ['mark-folder-read', { folderId: 'INBOX', watermarkDateTs: 100 }, {}, 'folder thread'],
  ['archive', {}, ofMessage, 'thread unread'],
  ['move', {}, ofMessage, 'thread unread'],
  ['mark-spam', {}, ofMessage, 'thread unread'],
  ['not-spam', {}, ofMessage, 'thread unread'],
  ['report-phishing', {}, ofMessage, 'thread unread'],
  ['delete-soft', {}, ofMessage, 'unread'],
  ['delete-permanent', {}, ofMessage, 'unread'],
  ['delete-server-draft', {}, ofMessage, 'unread'],
  ['thread-move', {}, ofThread, 'thread unread'],
  ['thread-archive', {}, ofThread, 'thread unread'],
  ['thread-trash', {}, ofThread, 'unread'],
  ['send', {}, { email_id: 'm1' }, 'folder thread unread'],
  ['draft-upsert', {}, { email_id: 'm1' }, 'folder thread unread'],
]

test.each(EFFECTS)(
  '%s shows from the click until the server has settled it',
  (type, apply, more, expected) => {
    // Taken once, before anything waits. Each round starts from the same stored values.
    const raw = finishedRow()
    opened.mail.setOpQueueOverlay({
      computeMetadataOverlay: overlayOf,
      // Answers for every id that is asked for, with an empty object where nothing waits.
      // `overlayOf` knows nothing of mark-folder-read, so for that type the row function has to
      // find the mark itself.
      computeMetadataOverlayBatch: ids => new Map(ids.map(id => [id, overlayOf(id)])),
    })
    // A confirmed change still counts in the lists. Only a dead one gives way to the stored state.
    for (const status of ['queued', 'running', 'confirmed', 'dead']) {
      // Without this, the row of the previous status would still count and hide the effect of the
      // next one.
      opened.store.connection.exec('DELETE FROM op_queue')
      wait(type, apply, { ...more, status })
      const wanted = status === 'dead' ? 'folder thread unread' : expected
      expect([status, shown()]).toEqual([status, wanted])
      const [row] = _applyOverlayBatch(opened.store, [raw])
      // Only these two fields are compared, since leaving a folder is not a property of the
      // finished row.
      expect([row?.unread, row?.isStarred]).toEqual([wanted.includes('unread'), wanted.includes('starred')])
    }
  },
)

test('a reply that comes after its conversation has left shows at once', () => {
  // The conversation left at 200. The copy of m1 in INBOX dates from 100 and stays hidden, but 201
  // is later, so the answer is shown although it has the same thread id.
  insertMessage('answer', 't1', { INBOX: 201 })
  for (const type of ['thread-archive', 'thread-trash'] as const)
    wait(type, {}, { ...ofThread, status: 'confirmed', confirmed_at: 200 })
  expect([shown('m1'), shown('answer')]).toEqual(['unread', 'folder thread unread'])
  expect(opened.mail.getAggregateEmails([{ accountId: 'a', folderId: 'INBOX' }]).map(({ id }) => id)).toEqual(
    ['answer'],
  )
  // The total has to leave out the hidden message as well, or it would be 2 beside a list of one.
  expect(opened.mail.getEmailsForFolder('a', 'INBOX')).toMatchObject({ emails: [{ id: 'answer' }], total: 1 })
})

test('the newest change of a message counts, and wins over a change of its folder', () => {
  const single = () => _applyOverlaySingle(opened.store, finishedRow()).unread
  // Watermark 99 is below the date_ts of 100, so m1 stays unread. The next mark, at 100, covers
  // it.
  wait('mark-folder-read', { folderId: 'INBOX', watermarkDateTs: 99 })
  expect(shown()).toContain('unread')
  wait('mark-folder-read', { folderId: 'INBOX', watermarkDateTs: 100 })
  expect(shown()).not.toContain('unread')
  expect(_applyOverlayBatch(opened.store, [finishedRow()])).toMatchObject([
    { unread: false, folderReadMasked: true },
  ])
  // The function for a single row does not apply the folder's mark, so the same message is still
  // unread there.
  expect(single()).toBe(true)

  // Both changes name the message itself. The second one wins over the first, and also over the
  // folder mark at 100 that still waits.
  wait('mark-read', { isRead: true }, { email_id: 'm1' })
  wait('mark-read', { isRead: false }, { email_id: 'm1' })
  expect(shown()).toContain('unread')
  const [row] = _applyOverlayBatch(opened.store, [finishedRow()])
  expect(row).not.toHaveProperty('folderReadMasked')
})

test('without waiting changes the very same list is returned', () => {
  const list = [finishedRow()]
  // Compares identity and not content: a caller can tell from the reference that nothing was
  // changed.
  expect(_applyOverlayBatch(opened.store, list)).toBe(list)
  // The message id matches but the account does not, so this change must not touch the row of
  // account a.
  wait('star', { isStarred: true }, { email_id: 'm1', account_id: 'b' })
  expect(_applyOverlayBatch(opened.store, list)).toBe(list)
})

test('damaged payloads and changes that were undone hide nothing', () => {
  // The JSON is cut off in the middle. The expressions must fall back to the stored value and not
  // let the whole query fail.
  for (const type of ['mark-read', 'star', 'mark-folder-read', 'archive'] as const) {
    wait(type, {}, { email_id: type === 'mark-folder-read' ? null : 'm1', payload_json: '{"apply":' })
  }
  // A retired change remains in the table but no longer counts, so the conversation stays visible.
  wait('thread-trash', {}, { thread_id: 't1', payload_json: '{"apply":{},"retired":true}' })
  expect(shown()).toBe('folder thread unread')
  // Turns the stored values round. If a damaged change forced a fixed value, one of the two checks
  // would fail.
  opened.store.connection.exec('UPDATE emails SET unread = 0, is_starred = 1')
  expect(shown()).toBe('folder thread starred inStarred')
  expect(_withRestorePins(opened.store, 'm1', 'a', ['WORK'])).toEqual(['WORK'])
})

test('an undo keeps a message, or the members of a conversation, in the folder to which they return', () => {
  insertMessage('m2', null, {})
  // Belongs to t1 but is only in TRASH, so the undo of the archive must not pull it back into
  // WORK.
  insertMessage('thrown away', 't1', { TRASH: 100 })
  wait('move', { restoreFolderId: 'INBOX' }, { email_id: 'm1' })
  wait('thread-archive', { restoreFolderId: 'WORK' }, { thread_id: 't1' })
  wait('thread-archive', { restoreFolderId: 'OLD' }, { thread_id: 't1', status: 'dead' })
  wait('move', { restoreFolderId: 'OTHER' }, { email_id: 'm1', account_id: 'b' })
  // The pins are added behind the folders that were passed in. OLD is missing because its change
  // is dead, and OTHER because it belongs to another account.
  expect(_withRestorePins(opened.store, 'm1', 'a', ['X'])).toEqual(['X', 'INBOX', 'WORK'])
  for (const other of ['m2', 'thrown away'])
    expect(_withRestorePins(opened.store, other, 'a', ['X'])).toEqual(['X'])
  // When the message is deleted after all, it must not stay in those folders.
  wait('delete-soft', {}, { email_id: 'm1' })
  // The pins for INBOX and WORK still wait in the queue, but the deletion overrules them.
  expect(_withRestorePins(opened.store, 'm1', 'a', ['TRASH'])).toEqual(['TRASH'])
})

test('finds the affected messages from the queue, however large the account', () => {
  // The argument is a piece of SQL, a list of quoted types, which is why it has quotes of its own.
  const sql = overlayAffectedIdsSubquery(`'mark-read'`)
  const affected = () =>
    opened.store
      .statement(sql)
      .all({ account: 'a', folder: 'INBOX' })
      .map(row => row.email_id)
  expect(affected()).toEqual([])
  insertMessage('m2', 't1', { INBOX: 1 })
  insertMessage('m3', 't1', { WORK: 1 })
  insertMessage('m4', null, { WORK: 1 })
  wait('thread-archive', {}, ofThread)
  wait('mark-read', { isRead: true }, { email_id: 'm4' })
  // The archive reaches m1 and m2, the members of t1 in INBOX. It leaves out m3, which is only in
  // WORK. The mark on m4 counts although m4 is not in INBOX.
  expect(affected().toSorted()).toEqual(['m1', 'm2', 'm4'])
  // A SCAN would read a whole table or index and grow with the mailbox. The expected plan has
  // nothing but index searches, in a fixed order.
  const plan = opened.rows(`EXPLAIN QUERY PLAN ${sql}`).map(row => String(row.detail))
  const steps = plan.filter(step => /^(SCAN|SEARCH)/.test(step))
  expect(steps.map(step => step.split(' ').slice(0, 2).join(' '))).toEqual([
    'SEARCH live',
    'SEARCH live',
    'SEARCH member',
    'SEARCH held',
  ])
})

test('computes how waiting changes will affect the unread counts of the server', () => {
  const delta = () => opened.store.statement(PENDING_UNREAD_DELTA_SQL).all({ account: 'a' })
  insertMessage('m2', 't1', { INBOX: 1 })
  // m1 is in two folders, so reading it lowers the count of both by one.
  wait('mark-read', { isRead: true }, { email_id: 'm1' })
  expect(delta()).toEqual([
    { folder_id: 'INBOX', d: -1 },
    { folder_id: 'WORK', d: -1 },
  ])
  // INBOX loses m2 as a second unread message. m1 leaves too but was already counted as read, so
  // the result is -2 and not -3. WORK is not the source of the archive and keeps its -1.
  wait('thread-archive', {}, ofThread)
  expect(delta()).toEqual([
    { folder_id: 'INBOX', d: -2 },
    { folder_id: 'WORK', d: -1 },
  ])
  // The delta drops confirmed changes, unlike the lists, which still apply them.
  opened.store.connection.exec(`UPDATE op_queue SET status = 'confirmed'`)
  expect(delta()).toEqual([])
})

test('covers unread messages up to the latest mark, except those that the user has marked', () => {
  insertMessage('m2', null, { INBOX: 101 })
  insertMessage('m3', null, { INBOX: 5 })
  insertMessage('m4', null, { INBOX: 5 })
  // A message that is being sent is not covered, although its date_ts of 5 is below the watermark.
  opened.store.connection.exec(`UPDATE emails SET draft_state = 'sending' WHERE id = 'm3'`)
  // The user's own mark on m4 takes it out of the folder-wide one.
  wait('mark-read', { isRead: false }, { email_id: 'm4' })
  wait('mark-folder-read', { folderId: 'INBOX', watermarkDateTs: 50 })
  wait('mark-folder-read', { folderId: 'INBOX', watermarkDateTs: 100 })
  const place = { account: 'a', folder: 'INBOX' }
  // The highest of the waiting marks counts: 100, not 50.
  const watermark = Number(opened.store.statement(FOLDER_READ_WATERMARK_SQL).get(place)?.watermark)
  expect(watermark).toBe(100)
  const unreadBelowWatermark = (floor: number | null) =>
    opened.store
      .statement(
        `SELECT e.id FROM email_folders ef JOIN emails e ON e.id = ef.email_id WHERE ${FOLDER_READ_COVERED_SQL}`,
      )
      .all({ ...place, floor, watermark })
      .map(row => row.id)
  // Without a floor only m1 remains, since its 100 is within the watermark and the 101 of m2 is
  // not. A floor of 101 shuts out m1 too.
  expect([unreadBelowWatermark(null), unreadBelowWatermark(101)]).toEqual([['m1'], []])
})

test('a message in two merged folders shows at its first place', () => {
  const rows = [
    { id: 'a', n: 1 },
    { id: 'b', n: 2 },
    { id: 'a', n: 3 },
  ]
  // The third row repeats id 'a' and is dropped, so n is 1 and 2 and the order stays.
  expect(_dedupeAggregateRows(rows)).toEqual(rows.slice(0, 2))
})
